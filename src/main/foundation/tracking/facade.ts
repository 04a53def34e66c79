// Takes usage events of code that runs before the tracking service, or that must not depend on it.

import type { TelemetryEvent } from '#shared/telemetry/build-event.ts'

export type Tracker = Readonly<{ track(name: string, properties?: Readonly<Record<string, unknown>>): void }>

const PRE_DELEGATE_BUFFER_MAX = 200

let delegate: Tracker | undefined
let pending: [name: string, properties: Readonly<Record<string, unknown>> | undefined][] = []
let dropped = 0

const report = (line: string): void => void process.stderr.write(`[Tracking] ${line}\n`)

const trackSafely = (
  tracker: Tracker,
  name: string,
  properties: Readonly<Record<string, unknown>> | undefined,
  failure: string,
): void => {
  try {
    tracker.track(name, properties)
  } catch (error) {
    report(`${failure} event:${name} error:${String(error).slice(0, 100)}`)
  }
}

export const trackEvent = (name: string, properties?: Readonly<Record<string, unknown>>): void => {
  if (delegate) trackSafely(delegate, name, properties, 'track failed')
  else if (pending.length < PRE_DELEGATE_BUFFER_MAX) pending.push([name, properties])
  else dropped += 1
}

/** Tracks an event that a builder has made. */
export const trackBuilt = ({ name, properties }: TelemetryEvent): void => trackEvent(name, properties)

/** Passes on the waiting events, in their order. Without a tracker they are dropped. */
export const setTracker = (tracker: Tracker | undefined): void => {
  const waiting = tracker ? pending : []
  delegate = tracker
  pending = []
  if (tracker)
    for (const [name, properties] of waiting) trackSafely(tracker, name, properties, 'replay failed')
  if (tracker && dropped > 0) report(`pre-delegate buffer overflowed dropped:${dropped}`)
  dropped = 0
}
