find_package(CURL REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc)
find_package(LibXml2 REQUIRED)
find_package(nlohmann_json REQUIRED)
find_library(FBCLIENT fbclient REQUIRED)
target_link_libraries(station_platform PUBLIC ZLIB::ZLIB OpenSSL::Crypto CURL::libcurl
  LibXml2::LibXml2 nlohmann_json::nlohmann_json ICU::uc ${FBCLIENT} turbojpeg)
target_compile_definitions(station_platform PRIVATE STATION_VERSION="${PROJECT_VERSION}")
