/**
 * Makes Effect write its log messages to the console unchanged, with the function for their level.
 */
import { Cause, Logger, LogLevel } from "effect";

const consoleLogger = Logger.make(({ logLevel, message, cause }) => {
  const parts = Array.isArray(message) ? message : [message];
  const causes = Cause.isEmpty(cause) ? [] : [Cause.pretty(cause)];
  const write = LogLevel.greaterThanEqual(logLevel, LogLevel.Error)
    ? console.error
    : LogLevel.greaterThanEqual(logLevel, LogLevel.Warning)
      ? console.warn
      : console.log;
  write(...parts, ...causes);
});

export const layerConsoleLogger = Logger.replace(Logger.defaultLogger, consoleLogger);
