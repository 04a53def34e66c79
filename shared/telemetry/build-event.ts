export type TelemetryValue = string | number | boolean | null

/** One usage event. It never holds an address, a subject or an id in the clear. */
export type TelemetryEvent = Readonly<{
  name: string
  properties: Readonly<Record<string, TelemetryValue>>
}>

export type GivenProperties = Readonly<Record<string, TelemetryValue | undefined>>

const TELEMETRY_EVENT_VERSION = 1

/** Leaves out undefined and empty values. Null, 0 and false are statements and stay. */
export const buildEvent = (
  domain: string,
  name: string,
  properties: GivenProperties = {},
): TelemetryEvent => {
  const stated = Object.entries(properties).filter(
    (entry): entry is [string, TelemetryValue] => entry[1] !== undefined && entry[1] !== '',
  )
  return {
    name,
    properties: { domain, event_version: TELEMETRY_EVENT_VERSION, ...Object.fromEntries(stated) },
  }
}

/** Returns the builder for all events of one domain. */
export const eventsOf =
  (domain: string) =>
  (name: string, properties?: GivenProperties): TelemetryEvent =>
    buildEvent(domain, name, properties)
