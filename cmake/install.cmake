# What "cmake --install" puts where, and how other builds find it: by find_package(kob), by pkg-config,
# or as a folder of their own (add_subdirectory). In each case kob::kob is all that a program links.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

# A program needs the server library, too, but doesn't link it: libkob.so loads it from its own folder.
# That can't hang on libkob.so itself, which the server library is linked with.
add_library(kob_with_server INTERFACE)
target_link_libraries(kob_with_server INTERFACE kob)
set(servers vektasqlite)
if(TARGET vekta_postgresql)
  list(APPEND servers vekta_postgresql)
endif()
add_dependencies(kob_with_server ${servers})
if(TARGET zuruvovori)
  add_dependencies(kob_with_server zuruvovori)
endif()
add_library(kob::kob ALIAS kob_with_server)

# The two libraries find each other wherever the folder that holds them is moved to.
set_target_properties(${servers} PROPERTIES BUILD_RPATH_USE_ORIGIN ON INSTALL_RPATH "$ORIGIN")

install(TARGETS kob EXPORT kob LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}
  INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(TARGETS ${servers} LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES docs/store.md docs/postgresql.md DESTINATION ${CMAKE_INSTALL_DOCDIR})

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/kob)
install(EXPORT kob NAMESPACE kob:: FILE kobConfig.cmake DESTINATION ${package})
write_basic_package_version_file(kobConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/kobConfigVersion.cmake DESTINATION ${package})

# The prefix follows from the place of the file, which may lie below lib/x86_64-linux-gnu.
file(RELATIVE_PATH prefix ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_PREFIX})
configure_file(cmake/kob.pc.in kob.pc @ONLY)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/kob.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
