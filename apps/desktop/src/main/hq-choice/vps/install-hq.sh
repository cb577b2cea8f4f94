# Installs or updates an HQ on a server and runs it as a service of the user. The application puts
# the variables in capitals before this text and hands it to "bash -s".

fail() {
  printf '%s\n' "$2" >&2
  exit "$1"
}

# Node often comes with a tool like nvm, which offers it to terminals only. What else they start may
# wait for ever.
use_node_of_terminals() {
  local node
  node=$(timeout --signal=KILL 10 bash -c \
    '"$SHELL" -ic "node --print process.execPath" | grep -m 1 "/node$"' 2>/dev/null) || return 0
  # There lies its npm, too.
  PATH=$(dirname "$node"):$PATH
}

require_tools() {
  command -v git >/dev/null || fail 11 "git is required"
  command -v npm >/dev/null || fail 12 "npm is required"
  command -v node >/dev/null || fail 13 "node is required"
  local version major minor
  version=$(node --version)
  IFS=. read -r major minor _ <<<"${version#v}"
  ((major > 22 || (major == 22 && minor >= 14))) ||
    fail 14 "node 22.14 or later is required; this server has $version"
}

# The service would end with the user's last login, a few seconds after this text. Not every user may
# ask for more: on Debian only where polkit is installed.
require_lingering() {
  local user
  user=$(id -un)
  loginctl enable-linger >/dev/null 2>&1 ||
    [[ $(loginctl show-user --property=Linger "$user" 2>&1) == Linger=yes ]] ||
    fail 18 "This server would stop the HQ as soon as $user is logged out. Type \"sudo loginctl enable-linger $user\" there once, then deploy again."
}

# The service manager knows neither "~" nor relative paths.
absolute() {
  case $1 in
    "~" | "~/"*) printf '%s' "$HOME${1:1}" ;;
    /*) printf '%s' "$1" ;;
    *) printf '%s' "$HOME/$1" ;;
  esac
}

# One whose line was lost may still be at work, and would end with keys that nobody has any more.
await_earlier_installation() {
  mkdir -p "$(dirname "$ENV_FILE")"
  exec 9>"$(dirname "$ENV_FILE")/installation.lock"
  flock --wait 600 9 ||
    fail 17 "An earlier installation is still at work on this server. Deploy again when it has ended."
}

get_source() {
  export GIT_TERMINAL_PROMPT=0
  if [[ -d $INSTALL_DIR/.git ]]; then
    update_source
  elif [[ -e $INSTALL_DIR && -n $(ls -A "$INSTALL_DIR/" 2>&1) ]]; then
    fail 15 "$INSTALL_DIR is not empty and is no git checkout. Move it away, then deploy again."
  else
    mkdir -p "$(dirname "$INSTALL_DIR")"
    git clone --quiet --branch "$BRANCH" -- "$REPO_URL" "$INSTALL_DIR"
  fi
}

update_source() {
  cd "$INSTALL_DIR"
  # An earlier installation may have rewritten it, and git would refuse to replace it.
  git checkout --quiet HEAD -- package-lock.json 2>/dev/null || true
  if [[ $(git config --get remote.origin.url) == "$REPO_URL" ]]; then
    git fetch --quiet origin "$BRANCH"
    git checkout --quiet "$BRANCH" --
    git pull --quiet --ff-only origin "$BRANCH"
  else
    # Two repositories need not have a commit in common.
    git fetch --quiet -- "$REPO_URL" "$BRANCH"
    git checkout --quiet -B "$BRANCH" FETCH_HEAD --
    git remote set-url origin "$REPO_URL"
  fi
}

# No token is written while others could read the file.
write_secrets() {
  mkdir -p "$(dirname "$ENV_FILE")"
  chmod 700 "$(dirname "$ENV_FILE")"
  : >"$ENV_FILE"
  chmod 600 "$ENV_FILE"
  printf 'ORVANTA_HQ_TOKEN=%s\nORVANTA_HQ_CHAT_TOKEN=%s\nORVANTA_HQ_RELAY_TOKEN=%s\n' \
    "$MANAGEMENT_TOKEN" "$CHAT_TOKEN" "$RELAY_TOKEN" >"$ENV_FILE"
}

# A path of a unit takes no quotes. "%" begins a specifier, and a last "\" would join the next line.
unit_path() {
  sed -e 's/%/%%/g' -e 's|\\$|\\/|' <<<"$1"
}

unit_program() {
  sed -e 's/[\\"]/\\&/g' -e 's/%/%%/g' -e 's/.*/"&"/' <<<"$1"
}

# In an argument, "$" begins a variable as well.
unit_argument() {
  unit_program "$1" | sed -e 's/\$/$$/g'
}

write_unit() {
  mkdir -p "$(dirname "$UNIT_FILE")"
  cat >"$UNIT_FILE" <<UNIT
[Unit]
Description=Zelk HQ
After=network-online.target

[Service]
Type=simple
WorkingDirectory=$(unit_path "$INSTALL_DIR")
EnvironmentFile=$(unit_path "$ENV_FILE")
ExecStart=$(unit_program "$(command -v node)") $(unit_argument "$INSTALL_DIR/apps/hq/dist/index.js") --management-port 9300 --channel-port 9200 --data-dir $(unit_argument "$DATA_DIR") --relay-url $(unit_argument "$RELAY_URL") --gateway-id $(unit_argument "$GATEWAY_ID")
Restart=always
RestartSec=5

[Install]
WantedBy=default.target
UNIT
}

start_service() {
  systemctl --user daemon-reload
  systemctl --user --quiet enable --now "$SERVICE"
  systemctl --user restart "$SERVICE"
  # A program that ends at once has been started all the same, and is started anew after 5 s, for ever.
  sleep 4
  systemctl --user --no-pager status "$SERVICE" && return
  local reason
  reason=$(journalctl --quiet --user-unit "$SERVICE" --lines 15 --output cat --no-pager 2>/dev/null) || true
  # Nobody has its keys, and later it could take the ports of an HQ that is in use.
  systemctl --user --quiet disable --now "$SERVICE"
  fail 16 "$SERVICE is not running${reason:+: $reason}"
}

main() {
  set -euo pipefail
  (require_tools) 2>/dev/null || use_node_of_terminals
  require_tools
  require_lingering
  INSTALL_DIR=$(absolute "$INSTALL_DIR")
  DATA_DIR=$(absolute "$DATA_DIR")
  SERVICE=zelk-gateway.service
  ENV_FILE=$HOME/.config/zelk-gateway/hq.env
  UNIT_FILE=$HOME/.config/systemd/user/$SERVICE

  await_earlier_installation
  get_source
  # Others may have accounts on the server too.
  mkdir -p -m 700 "$DATA_DIR"
  cd "$INSTALL_DIR"
  # A failure is told with all that was printed as an error, and npm's notices are.
  export npm_config_loglevel=error
  # What they leave running must not hold the lock.
  npm install --no-save 9>&-
  npm run build 9>&-
  write_secrets
  write_unit
  start_service
}

# The shell reads this text from its input: a command that read there too would swallow the rest.
main </dev/null
