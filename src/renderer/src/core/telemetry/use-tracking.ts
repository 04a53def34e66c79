import type { GivenProperties, TelemetryEvent, TelemetryValue } from '#shared/telemetry/build-event.ts'
import { callMain } from '../bridge.ts'

/**
 * Reports a usage event: a name in snake case and flat properties. Every event of a page goes through here. Nothing
 * waits for it, and no screen fails because one is lost.
 */
export const track = (name: string, properties: GivenProperties = {}): void => {
  const given = Object.entries(properties).filter(
    (entry): entry is [string, TelemetryValue] => entry[1] !== undefined,
  )
  void callMain(main => main.tracking?.event(name, Object.fromEntries(given)))
}

/** Gives components the function `track`. */
export const useTracking = (): Readonly<{ track: typeof track }> => ({ track })

/** Makes a function that builds a usage event from its arguments and reports it. */
export const createTracker =
  <Input extends readonly unknown[]>(build: (...input: Input) => TelemetryEvent) =>
  (...input: Input): void => {
    const { name, properties } = build(...input)
    track(name, properties)
  }
