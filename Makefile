# For people: `make run` and `make test` do all that a fresh machine needs.

PACKAGES := g++ cmake ninja-build ccache mold libeigen3-dev libgtest-dev libgmock-dev libbenchmark-dev pkg-config
EXAMPLE ?= FirstSteps
BENCH ?= Scenes

.PHONY: run test bench packages release

run: release
	build/release/examples/$(EXAMPLE)

test: release
	ctest --test-dir build/release --output-on-failure --parallel $$(nproc)

bench: release
	build/release/benchmarks/$(BENCH)Benchmark

release: packages
	cmake --preset release
	cmake --build build/release

packages:
	@missing=$$(for p in $(PACKAGES); do dpkg -s $$p >/dev/null 2>&1 || echo $$p; done); \
	if [ -n "$$missing" ]; then \
	    [ "$$(id -u)" = 0 ] && as= || as=sudo; \
	    $$as apt-get update && $$as apt-get install -y $$missing; \
	fi
