/** An error that keeps the application from starting. Its message is the key of the message for the user. */
export class StartFailure extends Error {
  readonly values: Readonly<Record<string, string>>

  /** The cause is shown only in the terminal. */
  constructor(key: string, values: StartFailure['values'], cause?: string) {
    super(key, { cause })
    this.values = values
  }
}
