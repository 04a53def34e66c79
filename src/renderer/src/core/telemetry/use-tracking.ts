import type { GivenProperties, TelemetryEvent, TelemetryValue } from '#shared/telemetry/build-event.ts'
import { callMain } from '../bridge.ts'

/**
 * The one way by which usage events leave a page: a name in snake case and flat properties. Nobody waits for an event,
 * and no screen fails because one is lost.
 */
export const track = (name: string, properties: GivenProperties = {}): void => {
  const given = Object.entries(properties).filter(
    (entry): entry is [string, TelemetryValue] => entry[1] !== undefined,
  )
  void callMain(main => main.tracking?.event(name, Object.fromEntries(given)))
}

/** For components. */
export const useTracking = (): Readonly<{ track: typeof track }> => ({ track })

/** The operation of a screen that reports what the builder makes of its input. */
export const sending =
  <Input extends readonly unknown[]>(build: (...input: Input) => TelemetryEvent) =>
  (...input: Input): void => {
    const { name, properties } = build(...input)
    track(name, properties)
  }
