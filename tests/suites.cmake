# Read by ctest: add_suites(PROGRAM ENVIRONMENT) adds the suites of the program's tests, up to eight
# tests to run in one process. With the sanitizers, most tests are shorter than a process takes to
# begin and end.
file(READ ${CMAKE_CURRENT_LIST_DIR}/longest.cmake longest)

function(add_suites program environment)
  execute_process(COMMAND ${program} --gtest_list_tests OUTPUT_VARIABLE listed
                  COMMAND_ERROR_IS_FATAL ANY)
  string(REGEX REPLACE " +#[^\n]*" "" listed "${listed}")  # values of parameters
  string(REGEX MATCHALL "[^ \n]+\\.\n(  [^\n]+\n)+" suites "${listed}")
  foreach(suite ${suites})
    string(REGEX MATCHALL "[^ \n]+" tests "${suite}")
    list(POP_FRONT tests name)
    list(LENGTH tests count)
    string(FIND "${longest}" " ${name}" waits)
    set(processes ${count})
    set(cost 1000)
    if(waits EQUAL -1)
      math(EXPR processes "(${count} + 7) / 8")
      set(cost ${count})
    endif()
    foreach(process RANGE 1 ${processes})
      math(EXPR index "${process} - 1")
      add_test(${name}${process} ${program} --gtest_filter=${name}*)
      set_tests_properties(${name}${process} PROPERTIES COST ${cost} TIMEOUT 600 ENVIRONMENT
        "${environment};GTEST_TOTAL_SHARDS=${processes};GTEST_SHARD_INDEX=${index}")
    endforeach()
  endforeach()
endfunction()
