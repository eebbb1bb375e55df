#!/bin/sh
# shut-in.sh PROGRAMS STATE COMMAND...
# Runs COMMAND with loopback as its only network, an empty environment, and processes, a /tmp and homes of its own.
# Inside, PROGRAMS is /opt and the current folder is /mnt; what is written to /home and /tmp lands in STATE.
set -eu
if [ "$1" != --inside ]; then
  mkdir -p "$2/home/user" "$2/tmp"
  [ "$(id -u)" = 0 ] && as_root= || as_root=--map-root-user
  exec env -i PATH=/usr/sbin:/usr/bin:/sbin:/bin \
    unshare $as_root --net --mount --pid --fork --kill-child --mount-proc sh "$0" --inside "$@"
fi
programs=$(realpath "$2") state=$(realpath "$3")
shift 3
ip link set lo up
mount --bind . /mnt
mount --bind -o ro "$programs" /opt
# By relative paths, since either may cover STATE.
cd "$state"
mount -c --bind home /home
mount -c --bind tmp /tmp
for hidden in /root /run /usr/local /etc/claude-code /etc/codex; do
  [ ! -d $hidden ] || mount -t tmpfs none $hidden
done
cd /mnt
exec env -i HOME=/home/user USER=user PATH=/opt/bin:/usr/bin:/bin SHELL=/bin/bash LANG=C.UTF-8 "$@"
