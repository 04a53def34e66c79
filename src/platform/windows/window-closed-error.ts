/** Thrown when the user has closed a window while it was opening. */
export class WindowClosedError extends Error {
  override readonly name = 'WindowClosedError'
}
