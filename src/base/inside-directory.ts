/** Whether a path lies below a folder, judged by the texts alone: links are the caller's matter. */
import { isAbsolute, relative, sep } from "node:path";

/** The folder itself is not inside. A name that merely begins with two dots is. */
export function isInsideDirectory(path: string, directory: string): boolean {
  const way = relative(directory, path);
  return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

export function isInsideOrSameDirectory(path: string, directory: string): boolean {
  return relative(directory, path) === "" || isInsideDirectory(path, directory);
}
