#!/bin/bash
# The docker command of the container tests: podman, with its differences from Docker evened out. Containers reach
# this machine's loopback under the host's name, and nothing else.
set -o pipefail
export CONTAINERS_CONF="${BASH_SOURCE[0]%/*}/containers.conf"
export PATH="${PATH:+$PATH:}/usr/sbin:/usr/bin"

NETWORK=slirp4netns:allow_host_loopback=true,outbound_addr=127.0.0.1,enable_ipv6=false
# slirp4netns' address for the machine's loopback.
HOST_ADDRESS=10.0.2.2

command=$1
shift
args=()
previous=
case $command in
  run | create)
    network=(--network "$NETWORK" --dns 127.0.0.1)
    for arg; do
      [[ $previous == --add-host ]] && arg=${arg/%:host-gateway/:$HOST_ADDRESS}
      [[ $arg == --network || $arg == --network=* ]] && network=()
      args+=("$arg")
      previous=$arg
    done
    exec podman "$command" --pull=never --no-healthcheck "${network[@]}" "${args[@]}"
    ;;
  rm)
    # Docker kills at once, podman would wait 10 s.
    [[ $1 == -f ]] && exec podman rm -t 0 --ignore "$@"
    exec podman rm "$@"
    ;;
  ps)
    for arg; do
      arg=${arg//'{{.Label "'/'{{index .Labels "'}
      args+=("${arg//'{{.State}}'/'{{.ListContainer.State}}'}")
    done
    podman ps "${args[@]}" | sed -E 's#(^|[[:space:]])localhost/#\1#g'
    ;;
  inspect)
    podman inspect "$@" | sed -E 's#(^|[[:space:]"])localhost/#\1#g'
    ;;
  volume)
    # Docker's list does not fail when another test removes a volume meanwhile.
    for _ in {1..9}; do
      [[ $1 == ls ]] || break
      list=$(podman volume "$@" 2>/dev/null) || continue
      printf '%s' "${list:+$list$'\n'}"
      exit
    done
    exec podman volume "$@"
    ;;
  pull)
    echo "The tests have no image registry: $*" >&2
    exit 1
    ;;
  *)
    exec podman "$command" "$@"
    ;;
esac
