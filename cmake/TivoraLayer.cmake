# tivora_layer(FOLDER LINKS target...)
#
# Makes one static library of the sources in FOLDER, and its tests of tests/FOLDER. A layer sees
# the headers of the layers it links and no others, so that a dependency the wrong way round does
# not compile: every layer publishes an include root in which only its own headers stand, not
# those of the folders inside it.
#
# The target's name is the folder's, with "_" for "/". Tests may use every layer below theirs.
function(tivora_layer folder)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "LINKS;TEST_LINKS")
    string(REGEX REPLACE "[/-]" "_" name ${folder})
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    file(GLOB protos CONFIGURE_DEPENDS ${folder}/*.proto ${folder}/protocol/*.proto)

    set(include_root ${PROJECT_BINARY_DIR}/include/${name})
    file(REMOVE_RECURSE ${include_root})
    file(MAKE_DIRECTORY ${include_root}/${folder})
    file(GLOB headers CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}/${folder} ${folder}/*.h)
    foreach(header IN LISTS headers)
        file(CREATE_LINK ${PROJECT_SOURCE_DIR}/${folder}/${header}
            ${include_root}/${folder}/${header} SYMBOLIC)
    endforeach()

    if(sources OR protos)
        add_library(${name} STATIC ${sources})
        target_include_directories(${name} PUBLIC ${include_root})
        target_link_libraries(${name} PUBLIC tivora_headers tivora_options ${arg_LINKS})
        if(protos)
            set(proto_root ${PROJECT_BINARY_DIR}/proto/${name})
            file(MAKE_DIRECTORY ${proto_root})
            protobuf_generate(TARGET ${name} LANGUAGE cpp PROTOS ${protos}
                IMPORT_DIRS ${PROJECT_SOURCE_DIR} PROTOC_OUT_DIR ${proto_root})
            target_include_directories(${name} SYSTEM PUBLIC ${proto_root})
        endif()
        set_property(GLOBAL APPEND PROPERTY TIVORA_LAYERS ${name})
    else()
        add_library(${name} INTERFACE)
        target_include_directories(${name} INTERFACE ${include_root})
        target_link_libraries(${name} INTERFACE tivora_headers ${arg_LINKS})
    endif()

    tivora_tests(${folder} LINKS ${name} ${arg_TEST_LINKS})
endfunction()

# tivora_tests(FOLDER LINKS target...): one test program of all tests/FOLDER/*.cpp.
function(tivora_tests folder)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "LINKS")
    string(REGEX REPLACE "[/-]" "_" name ${folder})
    file(GLOB tests CONFIGURE_DEPENDS tests/${folder}/*.cpp)
    if(NOT tests OR NOT BUILD_TESTING)
        return()
    endif()
    add_executable(${name}_tests ${tests})
    target_include_directories(${name}_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    # Tests are half of what is compiled, and needn't be fast. Here, behind all other options.
    set(test_options -O0)
    if(TIVORA_SANITIZE)
        list(APPEND test_options -g1)
    endif()
    set_source_files_properties(${tests} PROPERTIES COMPILE_OPTIONS "${test_options}")
    target_link_libraries(${name}_tests PRIVATE ${arg_LINKS} tivora_options
        GTest::gmock GTest::gtest_main)
    gtest_discover_tests(${name}_tests TEST_PREFIX ${folder}/ DISCOVERY_MODE PRE_TEST)
endfunction()

# tivora_fuzzer(NAME LINKS target...): a libFuzzer program of tests/fuzz/NAME_fuzzer.cpp. "ctest" runs it
# for a few seconds over tests/fuzz/corpus/NAME, whose files stay as they are.
function(tivora_fuzzer name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "LINKS")
    if(NOT TARGET fuzzers)
        add_custom_target(fuzzers)
    endif()
    add_executable(${name}_fuzzer tests/fuzz/${name}_fuzzer.cpp)
    add_dependencies(fuzzers ${name}_fuzzer)
    target_link_libraries(${name}_fuzzer PRIVATE ${arg_LINKS} tivora_options)
    target_link_options(${name}_fuzzer PRIVATE -fsanitize=fuzzer)
    set(found ${PROJECT_BINARY_DIR}/fuzz/${name})
    file(MAKE_DIRECTORY ${found})
    add_test(NAME fuzz/${name}
        COMMAND ${name}_fuzzer -max_total_time=5 -timeout=5 -rss_limit_mb=1024
            -artifact_prefix=${found}/ ${found} ${PROJECT_SOURCE_DIR}/tests/fuzz/corpus/${name})
endfunction()
