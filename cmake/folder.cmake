# Tests are compiled far more often than they are waited for: optimising them takes half of their time.
set(KOB_TEST_OPTIONS $<$<CONFIG:Debug>:-O0>)

# kob_in_groups(OUT file...)
#
# To read the headers takes most of the time that a file takes. So some are compiled together, ten or so: OUT is the list
# of files that include them. A file's name tells its group, so that a new one moves no other until there are twice as
# many. What two files of a group define for themselves under one name is an error, and one of them has to find a better
# one. But each calls its commands kCommands, and a macro ends with its file. A file that takes all names of an
# enumeration ("using enum" outside of functions) is compiled alone.
option(KOB_IN_GROUPS "Compile some files together" ON)  # .ci/alone wants each by itself
function(kob_in_groups out)
  if(NOT KOB_IN_GROUPS)
    set(${out} ${ARGN} PARENT_SCOPE)
    return()
  endif()
  list(LENGTH ARGN count)
  set(last_group 0)  # 0, 1, 3, 7 or 15: the bits of a name's hash that count
  while(count GREATER 11 AND last_group LESS 15)
    math(EXPR count "${count} / 2")
    math(EXPR last_group "${last_group} * 2 + 1")
  endwhile()
  foreach(file IN LISTS ARGN)
    file(READ ${file} text)
    if(text MATCHES "\nusing enum ")
      list(APPEND files ${file})
      continue()
    endif()
    get_filename_component(name ${file} NAME)
    file(RELATIVE_PATH path ${PROJECT_SOURCE_DIR} ${file})
    string(MD5 group ${name})
    string(SUBSTRING ${group} 0 1 group)
    math(EXPR group "0x${group} & ${last_group}")
    string(MAKE_C_IDENTIFIER ${path} name)
    string(APPEND lines_${group} "#define kCommands kCommands_${name}\n#include \"${path}\"\n")
    string(REGEX MATCHALL "\n#define [A-Za-z0-9_]+" macros "\n#define kCommands${text}")
    foreach(macro IN LISTS macros)
      string(REPLACE "\n#define" "#undef" macro ${macro})
      string(APPEND lines_${group} "${macro}\n")
    endforeach()
    list(APPEND groups ${group})
  endforeach()
  list(REMOVE_DUPLICATES groups)
  foreach(group IN LISTS groups)
    set(file ${CMAKE_CURRENT_BINARY_DIR}/groups/${group}.cpp)
    file(CONFIGURE OUTPUT ${file} CONTENT "${lines_${group}}" @ONLY)
    list(APPEND files ${file})
  endforeach()
  set(${out} ${files} PARENT_SCOPE)
endfunction()

# kob_folder(NAME [USES folder...] [LINKS library...] [TEST_USES folder...])
#
# Makes the folder that calls it a target of its own, kob_NAME, from every .cpp
# in it, and NAME_test from every *_test.cpp beside them. USES names the folders
# below that it includes from; LINKS names outside libraries; TEST_USES what only
# the tests need. New files need no change here. As a part of another build kob has no tests.
function(kob_folder name)
  cmake_parse_arguments(FOLDER "" "" "USES;LINKS;TEST_USES" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  list(REMOVE_ITEM sources ${tests} "")

  if(sources)
    kob_in_groups(groups ${sources})
    add_library(kob_${name} STATIC ${groups})
    # GCC takes what a group includes for headers, in which unnamed namespaces are a mistake.
    target_compile_options(kob_${name} PRIVATE -Wno-subobject-linkage)
    set(scope PUBLIC)
    set_property(GLOBAL APPEND PROPERTY KOB_OBJECTS $<TARGET_OBJECTS:kob_${name}>)
    set_property(GLOBAL APPEND PROPERTY KOB_LINKS ${FOLDER_LINKS})
  else()
    add_library(kob_${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  set_property(GLOBAL APPEND PROPERTY KOB_FOLDERS kob_${name})
  target_include_directories(kob_${name} ${scope} ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
  list(TRANSFORM FOLDER_USES PREPEND kob_)
  target_link_libraries(kob_${name} ${scope} ${FOLDER_USES} ${FOLDER_LINKS})

  if(tests AND KOB_HAS_TESTS)
    add_executable(${name}_test ${tests})
    target_compile_options(${name}_test PRIVATE ${KOB_TEST_OPTIONS})
    list(TRANSFORM FOLDER_TEST_USES PREPEND kob_)
    target_link_libraries(${name}_test PRIVATE kob_${name} ${FOLDER_TEST_USES} kob_test_main)
    add_test(NAME ${name} COMMAND ${name}_test --gtest_brief=1)
  endif()
endfunction()

# kob_shared_library(): links everything that the folders hold into libkob.so.
function(kob_shared_library)
  get_property(objects GLOBAL PROPERTY KOB_OBJECTS)
  get_property(links GLOBAL PROPERTY KOB_LINKS)
  list(REMOVE_DUPLICATES links)
  add_library(kob SHARED ${objects})
  set_target_properties(kob PROPERTIES LINKER_LANGUAGE CXX)
  target_link_libraries(kob PRIVATE ${links})
  target_include_directories(kob INTERFACE $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>)
  # A thread that ends calls back into the library for what it kept there (base/thread), also when an
  # application has closed the library by then.
  target_link_options(kob PRIVATE -Wl,-z,nodelete)
  # Its functions call each other directly, not by a table that others could change.
  target_link_options(kob PRIVATE -Wl,-Bsymbolic-functions)
  # An unresolved name must show when the library is linked, not when an application loads it. The
  # sanitizers' own names come with the program.
  if(NOT KOB_SANITIZE)
    target_link_options(kob PRIVATE -Wl,--no-undefined)
  endif()
  set_target_properties(kob PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/home/bin)
endfunction()
