/** One line of a window, as the main process writes it to the log of the windows. */
export type LogRecord = Readonly<{
  level: 'info' | 'warn' | 'error'
  /** The name of the logger in square brackets: "[Toast]". */
  tag: string
  /** At most 1,024 characters. */
  message: string
}>
