# Runs each command of an agent in Pi's sandbox on Linux. `bash-sandbox.ts` puts the values of these
# variables in front: `folder` (the working folder), `folder_id`, `home` (empty if commands see the
# user's own home folder), `links` and `closed_folders`. KELTO_COMMAND is the command.

# The sandbox checks the working folder and then mounts it by its name. In between, a chat that works
# in a folder above can replace it by a symlink, and the command could use any folder of the user.
if [ "$(stat -Lc %d:%i "$folder")" != "$folder_id" ]; then
  echo "A link has taken the working folder's place" >&2
  exit 1
fi

# Lists what the command has written into the hidden home folder, except for the files that programs
# keep there for themselves.
find_home_files() {
  cd "$home" && find . -xdev \( -path './.*' ! -path './.local' ! -path './.local/share' \
    ! -path './.local/share/Trash*' -o -path ./go -o ! -readable \) -prune \
    -o ! -type d -fstype tmpfs "${own_links[@]}" "$@"
}

# Saves these files, such as after `mv report.pdf ..`, in a new folder of the working folder.
save_home_files() {
  local files target place
  files=$(find_home_files -printf '~/%P\n') 2>/dev/null
  [ -n "$files" ] || return 0
  if target=$(mktemp -d "$folder/files-from-home-XXXXXX") &&
    find_home_files -exec cp -a --parents -t "$target" {} +; then
    place="in $target instead"
  else
    place=lost
  fi
  printf '\n[Commands cannot write into the home folder. These files are %s:]\n' "$place"
  head -n 5 <<<"$files"
}

own_links=()
if [ -n "$home" ]; then
  for ((at = 0; at < ${#links[@]}; at += 2)); do
    link=$home/${links[at]}
    [ -d "${link%/*}" ] || mkdir -p "${link%/*}"
    ln -sT "${links[at + 1]}" "$link"
    own_links+=(! -path "./${links[at]}")
  done 2>/dev/null
  # Mode 111, because git and Perl stop with an error where they may not look for files.
  [ ${#closed_folders[@]} = 0 ] ||
    (cd "$home" && mkdir -m 111 -- "${closed_folders[@]}") 2>/dev/null
  trap save_home_files EXIT
fi

# The command gets a shell of its own. Otherwise its `exec` or `trap … EXIT` would keep this one from
# saving files.
export -n KELTO_COMMAND
bash -c "$KELTO_COMMAND"
