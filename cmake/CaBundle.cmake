# Builds public root certificates into the target of av/net: all of the system's bundle, and the few
# that the service's own hosts are signed with.
set(ca_folder /usr/share/ca-certificates/mozilla)
set(service_roots
    ${ca_folder}/Go_Daddy_Root_Certificate_Authority_-_G2.crt
    ${ca_folder}/GlobalSign_Root_CA_-_R3.crt
    ${ca_folder}/DigiCert_Global_Root_CA.crt)
set(full_bundle /etc/ssl/certs/ca-certificates.crt)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${full_bundle} ${service_roots})

file(READ ${full_bundle} TIVORA_FULL_CA)
set(TIVORA_SERVICE_CA "")
foreach(root IN LISTS service_roots)
    file(READ ${root} pem)
    string(APPEND TIVORA_SERVICE_CA "${pem}")
endforeach()
configure_file(av/net/ca_bundle.cpp.in ${PROJECT_BINARY_DIR}/ca_bundle.cpp @ONLY)
target_sources(av_net PRIVATE ${PROJECT_BINARY_DIR}/ca_bundle.cpp)
