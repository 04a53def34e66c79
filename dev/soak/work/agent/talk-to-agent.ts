import type { AgentEvent } from '#shared/types/agent-event.ts'
import type { World } from '../../world.ts'

type Told = Readonly<{
  /** The id of the conversation. Absent when the window was not told it. */
  projectId?: string
  isConfirmed: boolean
}>

/**
 * Sends a prompt. Returns as soon as the agent has received it or can no longer get it from this window, and
 * does not wait for the answer.
 */
export const talkToAgent = async (
  { app, call }: World,
  prompt: Readonly<{ prompt: string; projectId?: string }>,
): Promise<Told> => {
  const request = { ...prompt, reqId: crypto.randomUUID() }
  // The window may have just opened, so this waits until it answers.
  const isThere = await call('nativeAgent', 'prewarm').then(
    () => true,
    () => false,
  )
  if (!isThere) return { isConfirmed: false }
  return app
    .page()
    .evaluate<Told>(`(${listenAndStart})(${JSON.stringify(request)})`)
    .catch(() => ({ isConfirmed: false }))
}

/** Runs in the window. Sends the prompt and collects what the window is told about it. */
const listenAndStart = `request => new Promise(resolve => {
  const told = { projectId: request.projectId, isConfirmed: false }
  let isAsked = false
  const stop = vedovudBridge.nativeAgent.onEvent(event => {
    if (event.reqId !== request.reqId) return
    if (event.kind === 'project') told.projectId = event.projectId
    if (event.kind === 'status' && event.state === 'asking') isAsked = true
    // The first confirmation can be that of a turn that is already running.
    if (event.kind === 'ack' && !isAsked) return
    if (event.kind === 'ack') told.isConfirmed = event.accepted
    if (!${JSON.stringify(['ack', 'error', 'done'] satisfies AgentEvent['kind'][])}.includes(event.kind)) return
    stop()
    resolve(told)
  })
  vedovudBridge.nativeAgent.start(request)
})`
