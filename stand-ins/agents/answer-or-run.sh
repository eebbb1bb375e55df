# Node takes fifty times as long to start as this shell, and the app asks its agents something all the time. So this
# says for them what they answer while nothing was switched. For all else it starts their program.
agent=${program##*/}
home=$HOME/.$agent
case $agent in
  claude) home=${CLAUDE_CONFIG_DIR:-$home} ;;
  codex) home=${CODEX_HOME:-$home} ;;
  cursor-agent) home=$HOME/.cursor ;;
  agy) home=$HOME/.gemini/antigravity-cli ;;
esac

# Reads `stand-in.json`, which has a line for each entry: the marketplaces, whether a plugin is installed, and whether
# anything else was set.
read_registry() {
  marketplaces=
  installed=
  switched=
  within=
  [ -e "$home/stand-in.json" ] || return 0
  while read -r entry; do
    case $within$entry in
      '{' | *'}' | *'},') within= ;;
      *': {') within=$entry ;;
      '"marketplaces": {'*) add_marketplace ;;
      '"plugins": {'*) installed=yes ;;
      '"approvedHooks": {'*) ;;
      *) switched=yes ;;
    esac
  done < "$home/stand-in.json"
}

add_marketplace() {
  name=${entry%%'": "'*}'"'
  path='"'${entry#*'": "'}
  path=${path%,}
  if [ "$agent" = codex ]; then
    place='"root":'$path',"marketplaceSource":{"sourceType":"local","source":'$path'}'
    folder=${path#?}
    # Codex then fails in words of its own.
    [ -e "${folder%?}/.agents/plugins/marketplace.json" ] || switched=yes
  else
    place='"source":"directory","path":'$path',"installLocation":'$path
    # Claude Code ignores one by a path of Windows.
    [ "${path#'"/'}" = "$path" ] && switched=yes
  fi
  marketplaces="$marketplaces${marketplaces:+,}{\"name\":$name,$place}"
}

# Whether a test asked for a fault of this very command.
is_faulty() {
  [ -e "$home/stand-in-faults.json" ] || return 1
  while read -r entry; do
    command=${entry#'"'}
    command=${command%%'"'*}
    case "$*" in "$command"*) return 0 ;; esac
  done < "$home/stand-in-faults.json"
  return 1
}

read_registry
answer=
case "$agent $*" in
  'claude --version') answer='2.1.358 (Claude Code)' ;;
  'claude plugin list --json')
    answer='[{"id":"cc-plugin-verbs@builtin","version":"unknown","scope":"user","enabled":true}]' ;;
  'claude plugin marketplace list --json') answer="[$marketplaces]" ;;
  'claude auth status --json') answer='{"loggedIn":true}' ;;
  'codex --version') answer='codex-cli 0.177.4' ;;
  'codex plugin list --json') answer='{"installed":[],"available":[]}' ;;
  'codex plugin marketplace list --json') answer="{\"marketplaces\":[$marketplaces]}" ;;
  'cursor --version')
    answer='2.4.21
0000000000000000000000000000000000000000
x64' ;;
  'cursor-agent --version') answer='2026.09.18-0000000' ;;
  'cursor-agent status --format json') answer='{"isAuthenticated":true}' ;;
  'agy --version') answer='agy 1.3.4' ;;
  'agy plugin list') answer='No plugins installed.' ;;
  # Only a task says whether its folder is trusted.
  'codex app-server'*projects=*) ;;
  'codex app-server'* | 'cursor-agent acp') answer=lines ;;
esac
# Once a plugin is installed, only their program knows the list. It keeps it for as long as no file of it changes.
case "$installed $*" in
  'yes plugin list'*)
    answer=
    # shellcheck source=/dev/null
    [ ! -e "$home/stand-in.list" ] || . "$home/stand-in.list" ;;
esac
[ "$1" != --version ] && [ "$switched" ] && answer=
is_faulty "$@" && answer=
[ "$answer" ] || exec node "${program%/bin/*}/run-agent.js" "$agent" "$@"

note() {
  printf '{"event":"%s","detail":%s,"pid":%s}\n' "$1" "$2" $$ >> "$home/stand-in.log"
}

# Most conversations are only asked for the sign-in or a list that is empty. The program takes over at anything else.
answer_lines() {
  while read -r line; do
    id=${line#*'"id":'}
    id=${id%%,*}
    method=${line#*'"method":"'}
    method=${method%%'"'*}
    # Something may have been switched since its start.
    [ "$method" = initialize ] || read_registry
    [ "$switched" ] && method=
    [ "${method#*/}" = list ] && [ -e "$home/stand-in-conversations" ] && method=
    # Whoever asks for more than the usual methods has a task.
    case $line in *'"experimentalApi":true'*) method= ;; esac
    case "$agent $method" in
      'codex initialize') reply='{"id":%s,"result":{"userAgent":"stand-in"}}\n' ;;
      'codex initialized') reply= ;;
      'codex account/read')
        reply='{"id":%s,"result":{"account":{"type":"apiKey"},"requiresOpenaiAuth":true}}\n' ;;
      'codex thread/list') reply='{"id":%s,"result":{"data":[],"nextCursor":null}}\n' ;;
      'cursor-agent initialize')
        reply='{"jsonrpc":"2.0","id":%s,"result":{"protocolVersion":1,'
        reply=$reply'"authMethods":[{"id":"cursor_login","name":"Cursor Login"}],'
        reply=$reply'"agentCapabilities":{"loadSession":true,"mcpCapabilities":{"http":true}}}}\n' ;;
      'cursor-agent authenticate') reply='{"jsonrpc":"2.0","id":%s,"result":{}}\n' ;;
      'cursor-agent session/list')
        reply='{"jsonrpc":"2.0","id":%s,"result":{"sessions":[],"nextCursor":null}}\n' ;;
      *) STAND_IN_LINE=$line exec node "${program%/bin/*}/run-agent.js" "$agent" "$@" ;;
    esac
    note message "$line"
    # shellcheck disable=SC2059
    [ "$reply" ] && printf "$reply" "$id"
  done
}

args=
for arg in "$@"; do args="$args${args:+,}\"$arg\""; done
# Not by `read`, which asks the system for each letter anew and took most of the time.
variables=
IFS='
'
set -f
for line in $(export -p); do
  name=${line#export }
  [ "$name" = "$line" ] || variables="$variables${variables:+,}\"${name%%=*}\""
done
set +f
unset IFS
[ -d "$home" ] || mkdir -p "$home"
note start "{\"args\":[$args],\"cwd\":\"$PWD\",\"variables\":[$variables]}"
if [ "$answer" = lines ]; then
  answer_lines "$@"
  exit 0
fi
note effect "{\"args\":[$args]}"
printf '%s\n' "$answer"
