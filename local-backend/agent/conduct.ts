import type { ClientFrame } from './client-frames.ts'
import type { AgentWireEvent } from './event-log.ts'

/** How the agent behaves; a test changes it at any time. */
export type AgentConduct = {
  /** Takes the time of a real agent. Without it a turn plays as fast as it can. */
  isLifelike: boolean
  /** A project that an attach creates is made known only then, before or after the sandbox is ready. */
  mintHeldUntil?: Promise<unknown>
  /** A sandbox that an attach creates boots until then. Others who attach to it meanwhile are told to try again. */
  bootHeldUntil?: Promise<unknown>
  /** So many of the next attaches to a known project find its sandbox booting. */
  bootingRefusals: number
  /** What whoever has to try again is told. */
  retryAfterMs: number
  /** Connections stay open, and not a byte comes any more. */
  isSilent: boolean
  /** Whether every connection to the conversation breaks with this event. */
  breaksWith?(event: AgentWireEvent): boolean
  refusesInjections: boolean
  refusesAnswers: boolean
  /** Whether the echo of the user's message names the id that the application gave it. */
  echoesClientIds: boolean
  /** Hears every frame of an application. */
  onFrame?(frame: ClientFrame): void
}

export const createConduct = (): AgentConduct => ({
  isLifelike: false,
  bootingRefusals: 0,
  retryAfterMs: 500,
  isSilent: false,
  refusesInjections: false,
  refusesAnswers: false,
  echoesClientIds: true,
})
