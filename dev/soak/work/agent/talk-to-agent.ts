import type { AgentEvent } from '#shared/types/agent-event.ts'
import type { World } from '../../world.ts'

type Told = Readonly<{
  /** Absent when nobody has heard of it. */
  projectId?: string
  isConfirmed: boolean
}>

/** Settles as soon as the agent has the prompt, or will not get it from this window. What it answers is still to come. */
export const talkToAgent = async (
  { app, call }: World,
  prompt: Readonly<{ prompt: string; projectId?: string }>,
): Promise<Told> => {
  const request = { ...prompt, reqId: crypto.randomUUID() }
  // A window that has just opened must be there first.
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

/** Runs in the window. */
const listenAndStart = `request => new Promise(resolve => {
  const told = { projectId: request.projectId, isConfirmed: false }
  let isAsked = false
  const stop = vedovudBridge.nativeAgent.onEvent(event => {
    if (event.reqId !== request.reqId) return
    if (event.kind === 'project') told.projectId = event.projectId
    if (event.kind === 'status' && event.state === 'asking') isAsked = true
    // A turn that runs already is confirmed first.
    if (event.kind === 'ack' && !isAsked) return
    if (event.kind === 'ack') told.isConfirmed = event.accepted
    if (!${JSON.stringify(['ack', 'error', 'done'] satisfies AgentEvent['kind'][])}.includes(event.kind)) return
    stop()
    resolve(told)
  })
  vedovudBridge.nativeAgent.start(request)
})`
