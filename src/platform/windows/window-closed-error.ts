/** The user has closed a window while it opened. */
export class WindowClosedError extends Error {
  override readonly name = 'WindowClosedError'
}
