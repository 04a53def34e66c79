type Bound<Functions> = {
  [Name in keyof Functions]: Functions[Name] extends (
    context: never,
    ...args: infer Arguments
  ) => infer Result
    ? (...args: Arguments) => Result
    : never
}

/**
 * Binds a service's functions, which take its context first. A generic function would lose its type
 * parameters here: write that one out.
 */
export const bindContext = <
  Context,
  Functions extends Readonly<Record<string, (context: Context, ...args: never[]) => unknown>>,
>(
  context: Context,
  functions: Functions,
): Bound<Functions> =>
  Object.fromEntries(
    Object.entries(functions).map(([name, run]) => [name, (...args: never[]) => run(context, ...args)]),
  ) as Bound<Functions>
