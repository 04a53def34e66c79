/** A log line of a window, which the main process writes to the log of the windows. */
export type LogRecord = Readonly<{
  level: 'info' | 'warn' | 'error'
  /** Name of the logger in square brackets, such as "[Toast]". */
  tag: string
  /** At most 1,024 characters. */
  message: string
}>
