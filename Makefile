# make          builds build/VOZEZ.dll
# make demo     shows it at work between two processes
# make test     builds and runs the tests
# make clean    removes build/

MAKEFLAGS += --no-builtin-rules --jobs=$(shell nproc)
.DELETE_ON_ERROR:

library: build/VOZEZ.dll
.PHONY: library demo test clean

# ---- Packages: what is missing is installed

library_packages = clang-19 lld-19 llvm-19 python3
tests_packages = g++-multilib googletest
emulator_packages = $(if $(emulator),qemu-user)

# Some kernels run no 32-bit programs. Bash tries one, because sh would go on to read it as a script.
emulator = $(shell bash -c '/lib/ld-linux.so.2 --version' >/dev/null 2>&1 || echo qemu-i386)

build/emulator.installed: | build/tests.installed
build/library.installed build/tests.installed build/emulator.installed: build/%.installed:
	@mkdir -p build
	@missing=$$(for package in $($*_packages); do \
	    dpkg-query -W -f '$${Status}' $$package 2>/dev/null | grep -q ' installed' || echo $$package; done); \
	if [ "$$missing" ]; then \
	    echo "Installing from Debian's packages:" $$missing; \
	    command -v apt-get >/dev/null || { echo "There is no apt-get here: install them by hand."; exit 1; }; \
	    [ $$(id -u) = 0 ] || sudo=sudo; \
	    $$sudo apt-get -qq update && DEBIAN_FRONTEND=noninteractive $$sudo apt-get -qq -y install $$missing >/dev/null; \
	fi
	@touch $@

# ---- Generated sources

definitions = $(sort $(wildcard interfaces/*/definitions.txt))
generated = formats $(definitions:interfaces/%/definitions.txt=%)

# Make remakes an included file first and then reads everything anew, so it sees which generated files have changed: the
# generator leaves the others alone.
ifeq ($(filter clean,$(MAKECMDGOALS)),)
include build/generated/made.mk
else ifneq ($(MAKECMDGOALS),clean)
$(error 'make clean' runs on its own)
endif

build/generated/made.mk: generator/generate.py generator/automation-types.txt interfaces $(definitions) \
        | build/library.installed
	@python3 generator/generate.py build/generated $(definitions)
	@touch $@

# ---- The library

# -Os because it sets the thousands of short routines side by side, without gaps.
compile_library = clang++-19 --target=i686-pc-windows-msvc -std=c++20 -fms-extensions -ffreestanding -fno-exceptions \
    -fno-rtti -Os -Wall -Wextra -Werror -Wglobal-constructors -Wno-missing-designated-field-initializers \
    -I. -Ibuild/generated -MMD -MP

objects = $(patsubst frame/%.cpp,build/library/%.obj,$(wildcard frame/*.cpp)) $(generated:%=build/library/%.obj)
imports = $(patsubst platform/%.def,build/library/%.lib,$(wildcard platform/*.def))

# Without /safeseh:no the linker marks the DLL as having no exception handlers, and Windows would run none of them.
build/VOZEZ.dll: $(objects) $(imports) build/library/version.res frame/exports.def
	@lld-link-19 /dll /machine:x86 /nodefaultlib /entry:DllMain@12 /safeseh:no /opt:noicf /Brepro \
	    /def:frame/exports.def /map:build/VOZEZ.map /out:$@ $(filter-out %.def,$^)
	@echo Built $@

build/library/%.obj: frame/%.cpp | build/library
	@$(compile_library) -c $< -o $@

build/library/%.obj: build/generated/%.cpp | build/library
	@$(compile_library) -c $< -o $@

build/library/%.lib: platform/%.def | build/library
	@llvm-dlltool-19 -m i386 -k -d $< -l $@

build/library/%.res: frame/%.rc | build/library
	@llvm-rc-19 /no-preprocess /fo $@ $<

build/library: | build/library.installed
	@mkdir -p $@

-include $(wildcard build/*/*.d)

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

build/%.o: %.cpp | build/tests.installed
	@mkdir -p $(@D)
	@$(compile_here) -c $< -o $@

build/tests/gtest-all.o: | build/tests.installed
	@mkdir -p $(@D)
	@g++ -m32 -O1 -I$(googletest) -isystem $(googletest)/include -c $(googletest)/src/gtest-all.cc -o $@

clean:
	@rm -rf build
