const SETUP_TOKEN = /^[a-z][a-z0-9_]{0,63}$/

/** Whether the server has sent a code, such as the reason of a failed login, and no free text. */
export const isSetupToken = (value: unknown): value is string =>
  typeof value === 'string' && SETUP_TOKEN.test(value)
