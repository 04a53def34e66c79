// Silences the application's log, which would hide the results. Must be imported before the application.
// `SOAK_LOG=1` shows the log.

if (!process.env.SOAK_LOG)
  for (const level of ['debug', 'info', 'warn', 'error'] as const) console[level] = () => undefined
