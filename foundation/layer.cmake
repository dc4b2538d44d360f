find_package(ICU REQUIRED COMPONENTS uc i18n)
find_package(Boost REQUIRED)
target_link_libraries(station_foundation PUBLIC ICU::uc ICU::i18n Boost::headers OpenSSL::Crypto)
