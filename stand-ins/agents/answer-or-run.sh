# Node takes fifty times as long to start as this shell, and the app asks its agents something all the time. So this
# says for them what they answer while nothing was installed or switched. For all else it starts their program.
agent=${program##*/}
home=$HOME/.$agent
case $agent in
  claude) home=${CLAUDE_CONFIG_DIR:-$home} ;;
  codex) home=${CODEX_HOME:-$home} ;;
  cursor-agent) home=$HOME/.cursor ;;
  agy) home=$HOME/.gemini/antigravity-cli ;;
esac

case "$agent $*" in
  'claude --version') answer='2.1.358 (Claude Code)' ;;
  'claude plugin list --json')
    answer='[{"id":"cc-plugin-verbs@builtin","version":"unknown","scope":"user","enabled":true}]' ;;
  'claude plugin marketplace list --json') answer='[]' ;;
  'claude auth status --json') answer='{"loggedIn":true}' ;;
  'codex --version') answer='codex-cli 0.177.3' ;;
  'codex plugin list --json') answer='{"installed":[],"available":[]}' ;;
  'codex plugin marketplace list --json') answer='{"marketplaces":[]}' ;;
  'cursor --version')
    answer='2.4.21
0000000000000000000000000000000000000000
x64' ;;
  'cursor-agent --version') answer='2026.09.18-0000000' ;;
  'cursor-agent status --format json') answer='{"isAuthenticated":true}' ;;
  'agy --version') answer='agy 1.2.0' ;;
  'agy plugin list') answer='[]' ;;
  *) answer= ;;
esac
[ "$1" != --version ] && [ -e "$home/stand-in.json" ] && answer=
[ -e "$home/stand-in-faults.json" ] && answer=
[ "$answer" ] || exec node "${program%/bin/*}/run-agent.js" "$agent" "$@"

list() {
  printf '"%s"' "$1"
  shift
  [ $# = 0 ] || printf ',"%s"' "$@"
}

note() {
  printf '{"event":"%s","detail":{"args":[%s]%s},"pid":%s}\n' "$1" "$args" "$2" $$ >> "$home/stand-in.log"
}

args=$(list "$@")
variables=$(export -p | while read -r _ name; do printf ',"%s"' "${name%%=*}"; done)
[ -d "$home" ] || mkdir -p "$home"
note start ",\"cwd\":\"$PWD\",\"variables\":[${variables#,}]"
note effect
echo "$answer"
