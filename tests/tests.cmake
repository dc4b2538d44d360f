# Read by ctest: add_tests_of(PROGRAM ENVIRONMENT) adds the program's tests, each by its name. Where
# STATION_TEST_SUITES is set, it adds their suites, with up to eight tests to run in one process: most
# tests are shorter than a process takes to begin, to open its first database and to end.

# Their tests mostly wait, for stations that tell each other something every few seconds. They begin
# first: one that begins last keeps everybody waiting.
set(waiting "^(TwoStationsTest|WholeWayTest|CrashTest|KilledImport)\\.$")

function(add_tests_of program environment)
  execute_process(COMMAND ${program} --gtest_list_tests OUTPUT_VARIABLE listed
                  COMMAND_ERROR_IS_FATAL ANY)
  string(REGEX REPLACE " +#[^\n]*" "" listed "${listed}")  # values of parameters
  string(REGEX MATCHALL "[^ \n]+\\.\n(  [^\n]+\n)+" suites "${listed}")
  foreach(suite ${suites})
    string(REGEX MATCHALL "[^ \n]+" tests "${suite}")
    list(POP_FRONT tests name)
    if(name MATCHES "${waiting}" OR NOT DEFINED ENV{STATION_TEST_SUITES})
      set(cost 0)
      if(name MATCHES "${waiting}")
        set(cost 1000)
      endif()
      foreach(test ${tests})
        add_test(${name}${test} ${program} --gtest_filter=${name}${test})
        set_tests_properties(${name}${test} PROPERTIES COST ${cost} TIMEOUT 600
          ENVIRONMENT ${environment})
      endforeach()
      continue()
    endif()
    list(LENGTH tests count)
    math(EXPR processes "(${count} + 7) / 8")
    foreach(process RANGE 1 ${processes})
      math(EXPR index "${process} - 1")
      add_test(${name}${process} ${program} --gtest_filter=${name}*)
      set_tests_properties(${name}${process} PROPERTIES COST ${count} TIMEOUT 600 ENVIRONMENT
        "${environment};GTEST_TOTAL_SHARDS=${processes};GTEST_SHARD_INDEX=${index}")
    endforeach()
  endforeach()
endfunction()
