# `make run` and `make test` do all that a fresh machine needs.

PACKAGES := g++ cmake ninja-build ccache libeigen3-dev libgtest-dev libgmock-dev libbenchmark-dev pkg-config
EXAMPLE ?= FirstSteps
BENCH ?= Scenes

.PHONY: run test bench packages configure

run: configure
	cmake --build build/release --target $(EXAMPLE)
	build/release/examples/$(EXAMPLE)

test: configure
	cmake --build build/release
	ctest --test-dir build/release --output-on-failure --parallel $$(nproc)

bench: configure
	cmake --build build/release --target $(BENCH)Benchmark
	build/release/benchmarks/$(BENCH)Benchmark

configure: packages
	cmake --preset release

packages:
	@missing=$$(for p in $(PACKAGES); do dpkg -s $$p >/dev/null 2>&1 || echo $$p; done); \
	if [ -n "$$missing" ]; then \
	    [ "$$(id -u)" = 0 ] && as= || as=sudo; \
	    $$as apt-get update && $$as apt-get install -y $$missing; \
	fi
