/** Keeps the application from starting. Its message is the key of the one that the user reads. */
export class StartFailure extends Error {
  readonly values: Readonly<Record<string, string>>

  /** The cause is only for the terminal. */
  constructor(key: string, values: StartFailure['values'], cause?: string) {
    super(key, { cause })
    this.values = values
  }
}
