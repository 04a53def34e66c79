import type { TelemetryEvent } from './build-event.ts'

type Builder = (...input: never[]) => TelemetryEvent

type OperationOf<Domain extends string, Name> = Name extends `build${Domain}${infer Event}`
  ? Uncapitalize<Event>
  : Name extends `build${infer Event}`
    ? Uncapitalize<Event>
    : never

type Facade<Domain extends string, Builders> = {
  readonly [Name in keyof Builders as OperationOf<Domain, Name>]: Builders[Name] extends (
    ...input: infer Input
  ) => unknown
    ? (...input: Input) => void
    : never
}

/**
 * Makes an operation for each builder, so that a new event needs only its builder. In the domain "Mail",
 * `emailOpened` stands for `buildMailEmailOpened`, and `composeTranslateStarted` for
 * `buildComposeTranslateStarted`.
 */
export const createFacade = <Domain extends string, Builders extends Readonly<Record<string, Builder>>>(
  domain: Domain,
  builders: Builders,
  createOperation: (build: Builder, operation: string) => (...input: never[]) => void,
): Facade<Domain, Builders> =>
  Object.fromEntries(
    Object.entries(builders).map(([name, build]) => {
      const event = name.replace(new RegExp(`^build(${domain})?`), '')
      const operation = `${event.charAt(0).toLowerCase()}${event.slice(1)}`
      return [operation, createOperation(build, operation)]
    }),
  ) as Facade<Domain, Builders>
