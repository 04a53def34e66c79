// Imported before the application: its log would bury what the days tell. `SOAK_LOG=1` shows it.

if (!process.env.SOAK_LOG)
  for (const level of ['debug', 'info', 'warn', 'error'] as const) console[level] = () => undefined
