# What every folder builds with: one set of flags, and a function for each kind of target.
include(GNUInstallDirs)
include(GoogleTest)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
if(NOT CMAKE_LIBRARY_OUTPUT_DIRECTORY)  # one for all: the engines' libraries are looked for next to the others
  set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
endif()
set(CMAKE_UNITY_BUILD OFF)  # files of one folder use the same names in their anonymous namespaces

add_compile_options(-Wall -Wextra -fmacro-prefix-map=${PROJECT_SOURCE_DIR}/=)
if(NOT PROJECT_IS_TOP_LEVEL)
  add_compile_options(-w -fexceptions -frtti)  # a host's -Werror and -fno-… are meant for its own code
endif()
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")
add_compile_options("$<$<CONFIG:Release>:-ffunction-sections;-fdata-sections>")  # what nobody calls stays out
add_link_options("$<$<CONFIG:Release>:LINKER:--gc-sections>")
# g++ 12 takes the assignment of a short literal to a std::string for an overlap once it optimises.
add_compile_options("$<$<AND:$<CXX_COMPILER_ID:GNU>,$<CONFIG:Release>>:-Wno-restrict>")
include_directories(BEFORE ${PROJECT_SOURCE_DIR})  # a host may have a platform/system.h, too

if(PROJECT_IS_TOP_LEVEL)
  find_program(CCACHE ccache)
  if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
  endif()
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

if(HALVERN_SANITIZE STREQUAL "address")
  add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
  # Asio reuses coroutine frames and handlers, which hides a use after free.
  add_compile_definitions(BOOST_ASIO_DISABLE_AWAITABLE_FRAME_RECYCLING
                          BOOST_ASIO_DISABLE_SMALL_BLOCK_RECYCLING)
elseif(HALVERN_SANITIZE STREQUAL "thread")
  add_compile_options(-fsanitize=thread)
  # g++ warns of the fences in Asio; they cause no false report.
  add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-tsan>)
  add_link_options(-fsanitize=thread)
endif()

set(THREADS_PREFER_PTHREAD_FLAG ON)
find_package(Threads REQUIRED)
find_package(Boost 1.81 CONFIG REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(ZLIB REQUIRED)
find_package(Protobuf REQUIRED)
find_package(SQLite3 REQUIRED)
set(HALVERN_SQLITE SQLite3::SQLite3)
if(NOT TARGET SQLite3::SQLite3)
  set(HALVERN_SQLITE SQLite::SQLite3)  # its name before CMake 4.3
endif()

# Asio and Beast cost most of the build: their bodies are compiled once.
add_library(halvern_asio STATIC ${PROJECT_SOURCE_DIR}/cmake/asio.cpp)
target_compile_definitions(halvern_asio PUBLIC BOOST_ASIO_SEPARATE_COMPILATION BOOST_BEAST_SEPARATE_COMPILATION
                                               BOOST_ASIO_NO_DEPRECATED)
target_link_libraries(halvern_asio PUBLIC Boost::headers OpenSSL::SSL Threads::Threads)

# halvern_library(name FILES a.cpp ... USES other ...)
function(halvern_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "FILES;USES")
  add_library(${name} STATIC ${arg_FILES})
  target_link_libraries(${name} PUBLIC ${arg_USES})
endfunction()

# halvern_test(name FILES a.cpp ... USES library ...): every case runs in a process of its own. Its folder
# is its label.
function(halvern_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "FILES;USES")
  add_executable(${name} ${arg_FILES})
  target_link_libraries(${name} PRIVATE ${arg_USES} GTest::gtest_main)
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR}/tests ${CMAKE_CURRENT_SOURCE_DIR})
  gtest_discover_tests(${name} DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 240 LABELS ${folder})
endfunction()

# halvern_benchmark(name FILES a.cpp ... USES library ...)
function(halvern_benchmark name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "FILES;USES")
  add_executable(${name} ${arg_FILES})
  target_link_libraries(${name} PRIVATE ${arg_USES} benchmark::benchmark)
endfunction()
