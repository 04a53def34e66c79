import type { ClientFrame } from './client-frames.ts'
import type { AgentWireEvent } from './event-log.ts'

/** How the agent behaves. Tests can change this at any time. */
export type AgentConduct = {
  /** Whether turns take as long as those of a real agent. Otherwise they play as fast as possible. */
  isLifelike: boolean
  /**
   * When an attach creates a project, the application learns its id only after this settles. That can be
   * before or after the sandbox is ready.
   */
  mintHeldUntil?: Promise<unknown>
  /**
   * When an attach creates a sandbox, it boots until this settles. Other attaches are told to try again
   * meanwhile.
   */
  bootHeldUntil?: Promise<unknown>
  /** How many of the next attaches to a known project are refused because its sandbox is booting. */
  bootingRefusals: number
  /** The delay after which refused applications are told to try again. */
  retryAfterMs: number
  /** Whether connections stay open without sending anything any more. */
  isSilent: boolean
  /** Returns whether this event breaks every connection to the conversation. */
  breaksWith?(event: AgentWireEvent): boolean
  refusesInjections: boolean
  refusesAnswers: boolean
  /** Whether the echo of the user's message names the id that the application gave it. */
  echoesClientIds: boolean
  /** Called with every frame of an application. */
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
