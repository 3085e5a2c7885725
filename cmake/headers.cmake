# Each build runs this to prepare the headers for hosts. "cmake --install" copies them from the folder `prepared`.
#
# Hosts get each header with CLOUD_API, all of facade/, and what the program in host/ includes. They also get the headers
# that these include.
cmake_minimum_required(VERSION 3.25)

# Sets `result` to the names of the headers that a source includes.
function(get_includes text result)
  string(REGEX MATCHALL "#include \"[^\"]+" includes "${text}")
  list(TRANSFORM includes REPLACE "#include \"" "")
  set(${result} ${includes} PARENT_SCOPE)
endfunction()

# Hosts use FileBytes and TreeNodeType. The loops below wouldn't find the headers that define them.
set(waiting platform/filebytes.h db/treenodes.h)
file(GLOB_RECURSE files RELATIVE ${source} ${source}/account/*.h ${source}/base/*.h ${source}/platform/*.h
     ${source}/cloud/include/*.h)
foreach(file IN LISTS files)
  string(REPLACE cloud/include/ "" name ${file})
  file(READ ${source}/${file} text_${name})
  if(name MATCHES "^facade/" OR text_${name} MATCHES CLOUD_API)
    list(APPEND waiting ${name})
  endif()
endforeach()
file(GLOB_RECURSE files ${source}/host/*.cpp ${source}/host/*.h)
foreach(file IN LISTS files)
  file(READ ${file} text)
  get_includes("${text}" includes)
  list(APPEND waiting ${includes})
endforeach()

set(names "")
while(waiting)
  list(POP_FRONT waiting name)
  if(name IN_LIST names OR NOT DEFINED text_${name})  # not defined: a header of the program in host/
    continue()
  endif()
  list(APPEND names ${name})
  get_includes("${text_${name}}" includes)
  list(APPEND waiting ${includes})

  # Installed headers include each other by relative paths. Otherwise they would include a host's own net/request.h.
  cmake_path(GET name PARENT_PATH folder)
  string(REGEX REPLACE "[^/]+" ".." up ${folder})
  string(REPLACE "#include \"" "#include \"${up}/" text "${text_${name}}")
  file(CONFIGURE OUTPUT ${prepared}/${name} CONTENT "${text}" @ONLY)  # keeps the date of unchanged headers
endwhile()

# Removes what an earlier call has prepared, if hosts no longer get it.
file(GLOB_RECURSE files RELATIVE ${prepared} ${prepared}/*.h)
list(REMOVE_ITEM files ${names})
foreach(name IN LISTS files)
  file(REMOVE ${prepared}/${name})
endforeach()
