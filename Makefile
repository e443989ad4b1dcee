# make          builds build/VOZEZ.dll
# make demo     shows it at work between two processes
# make test     builds and runs the tests
# make clean    removes build/

MAKEFLAGS += --no-builtin-rules --jobs=$(shell nproc)
.DELETE_ON_ERROR:

library: build/VOZEZ.dll
.PHONY: library demo test clean

ifneq ($(filter clean,$(MAKECMDGOALS)),)
ifneq ($(MAKECMDGOALS),clean)
$(error 'make clean' runs on its own)
endif
endif

# ---- What dates do not tell: a file that is gone, or has come with an old date

# $(call record,FILE,COMMAND) names a file that is written anew only when the command's output has changed.
record = $(shell mkdir -p build; text=$$($2); echo "$$text" | cmp -s - $1 || echo "$$text" >$1)$1

definitions := $(sort $(wildcard interfaces/*/definitions.txt))
inputs := $(call record,build/inputs.record,cksum generator/automation-types.txt $(definitions))

# Everything that is compiled depends on it, so a changed flag or another set of sources builds all anew.
setup := $(call record,build/setup.record,cksum Makefile; LC_ALL=C ls */*.cpp */*.h */*.def */*.rc)

# ---- Packages: what is missing is installed

library_packages = clang-19 lld-19 llvm-19 g++
tests_packages = g++-multilib googletest
emulator_packages = $(if $(emulator),qemu-user)

# Some kernels run no 32-bit programs. Bash tries one, because sh would go on to read it as a script.
emulator = $(shell bash -c '/lib/ld-linux.so.2 --version' >/dev/null 2>&1 || echo qemu-i386)

build/emulator.installed: | build/tests.installed
build/library.installed build/tests.installed build/emulator.installed: build/%.installed: $(setup)
	@missing=$$(for package in $($*_packages); do \
	    dpkg-query -W -f '$${Status}' $$package 2>/dev/null | grep -q ' installed' || echo $$package; done); \
	if [ "$$missing" ]; then \
	    command -v apt-get >/dev/null || { echo "There is no apt-get here: install by hand" $$missing; exit 1; }; \
	    [ $$(id -u) = 0 ] || { sudo=sudo; sudo true 2>/dev/null; } || \
	        { echo "It takes root or sudo to install what is missing:" $$missing; exit 1; }; \
	    echo "Installing from Debian's packages:" $$missing; \
	    $$sudo apt-get -qq update && \
	    $$sudo env DEBIAN_FRONTEND=noninteractive apt-get -qq -y install $$missing >/dev/null; \
	fi
	@touch $@

# ---- The generator, and the sources that it makes

generator = $(patsubst generator/%.cpp,build/generator/%.o,$(wildcard generator/*.cpp))
generated = formats $(definitions:%/definitions.txt=%)

build/generator/generate: $(generator)
	@g++ $^ -o $@

build/generator/%.o: generator/%.cpp $(setup) | build/library.installed
	@mkdir -p $(@D)
	@g++ -std=c++20 -O1 -Wall -Wextra -Werror -I. -MMD -MP -c $< -o $@

# Make remakes an included file first and then reads everything anew, so it sees which generated files have changed: the
# generator leaves the others alone. An outdated file comes first, or make would add its absence to every refusal.
ifneq ($(MAKECMDGOALS),clean)
$(shell [ -f build/made.mk ] || touch -d 2000-01-01 build/made.mk)
include build/made.mk
endif

build/made.mk: build/generator/generate $(inputs)
	@$< build/generated generator/automation-types.txt $(definitions)
	@touch $@

# ---- The library

# -Os because it sets the thousands of short routines side by side, without gaps.
compile_library = clang++-19 --target=i686-pc-windows-msvc -std=c++20 -fms-extensions -ffreestanding -fno-exceptions \
    -fno-rtti -Os -Wall -Wextra -Werror -Wglobal-constructors -Wno-missing-designated-field-initializers \
    -I. -Ibuild/generated -MMD -MP

objects = $(patsubst frame/%.cpp,build/library/%.obj,$(wildcard frame/*.cpp)) $(generated:%=build/generated/%.obj)
imports = $(patsubst platform/%.def,build/library/%.lib,$(wildcard platform/*.def))

# Without /safeseh:no the linker marks the DLL as having no exception handlers, and Windows would run none of them.
build/VOZEZ.dll: $(objects) $(imports) build/library/version.res frame/exports.def
	@lld-link-19 /dll /machine:x86 /nodefaultlib /entry:DllMain@12 /safeseh:no /opt:noicf /Brepro \
	    /def:frame/exports.def /map:build/VOZEZ.map /out:$@ $(filter-out %.def,$^)
	@echo Built $@

build/library/%.obj: frame/%.cpp $(setup) | build/library
	@$(compile_library) -c $< -o $@

build/generated/%.obj: build/generated/%.cpp $(setup)
	@$(compile_library) -c $< -o $@

build/library/%.lib: platform/%.def $(setup) | build/library
	@llvm-dlltool-19 -m i386 -k -d $< -l $@

build/library/%.res: frame/%.rc $(setup) | build/library
	@llvm-rc-19 /no-preprocess /fo $@ $<

build/library: | build/library.installed
	@mkdir -p $@

-include $(wildcard build/*/*.d build/*/*/*.d)

# ---- The stand-in platform, the demonstration and the tests

googletest = /usr/src/googletest/googletest
compile_here = g++ -m32 -mstackrealign -std=c++20 -O1 -g -Wall -Wextra -Werror -I. -isystem $(googletest)/include \
    -MMD -MP

standin = $(patsubst standin/%.cpp,build/standin/%.o,$(wildcard standin/*.cpp))
tests = $(patsubst tests/%.cpp,build/tests/%.o,$(wildcard tests/*.cpp))

demo: build/demo/demo
test: build/tests/tests
demo test: build/VOZEZ.dll | build/emulator.installed
	@$(emulator) $(filter-out %.dll,$^)

build/demo/demo: build/demo/demo.o $(standin)
build/tests/tests: $(tests) build/tests/gtest-all.o $(standin)
build/demo/demo build/tests/tests:
	@g++ -m32 -pthread $^ -o $@

build/%.o: %.cpp $(setup) | build/tests.installed
	@mkdir -p $(@D)
	@$(compile_here) -c $< -o $@

build/tests/gtest-all.o: $(setup) | build/tests.installed
	@mkdir -p $(@D)
	@g++ -m32 -O1 -I$(googletest) -isystem $(googletest)/include -c $(googletest)/src/gtest-all.cc -o $@

clean:
	@rm -rf build
