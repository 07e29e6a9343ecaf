# GetSDKVersion() names the commit at which the build was configured, so that a log from the field
# leads to its sources. Sources without a history have none.
execute_process(COMMAND git rev-parse HEAD WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    OUTPUT_VARIABLE revision OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(NOT revision MATCHES "^[0-9a-f]+$")
    set(revision 0000000000)
endif()
string(SUBSTRING ${revision} 0 10 revision)
set_source_files_properties(av/settings/version.cpp PROPERTIES
    COMPILE_DEFINITIONS TIVORA_REVISION="${revision}")
