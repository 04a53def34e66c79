/** Keeps the application from starting. Its message is the key of the one that the user reads. */
export class StartFailure extends Error {
  readonly values: Readonly<Record<string, string>>

  constructor(key: string, values: StartFailure['values']) {
    super(key)
    this.values = values
  }
}
