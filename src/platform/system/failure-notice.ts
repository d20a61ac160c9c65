/** Shows the user why there is no window, with the first suitable command that the system has. */
import { spawn } from "node:child_process";
import { findOnPath } from "../../base/find-on-path.ts";

const COMMANDS: readonly { name: string; args: (title: string, text: string) => string[] }[] = [
  {
    name: "zenity",
    args: (title, text) => ["--error", "--no-markup", `--title=${title}`, `--text=${text}`],
  },
  { name: "kdialog", args: (title, text) => [`--title=${title}`, "--error", text] },
  {
    name: "osascript",
    args: (title, text) => {
      const [message, details] = [title, text].map((part) => JSON.stringify(part));
      return ["-e", `display alert ${message} message ${details} as critical`];
    },
  },
  { name: "notify-send", args: (title, text) => ["--urgency=critical", title, text] },
];

/** Never fails. The message stays on the screen when this process has ended. */
export function showFailure(title: string, text: string): void {
  const command = COMMANDS.find(({ name }) => findOnPath(name) !== undefined);
  if (command === undefined) return;
  const notice = spawn(command.name, command.args(title, text), {
    stdio: "ignore",
    detached: true,
  });
  notice.on("error", () => {}); // the text is also in the log
  notice.unref();
}
