/*
 * Asks for one permission and repeats the decision, with the user's own words if there are any.
 */
import type { Scene } from '../../agent/scene.ts'

/**
 * The reply is used directly as a key, so each possible reply needs an entry here.
 */
const OUTCOMES = {
  once: 'You allowed it this time.',
  always: 'You allowed it for good.',
  reject: 'You refused it.',
}

const permission: Scene = {
  name: 'permission',
  async play(agent) {
    const { reply, message } = await agent.askPermission('archive 12 newsletters', ['older than 30 days'])
    await agent.say(message ? `${OUTCOMES[reply]} You wrote: ${message}` : OUTCOMES[reply])
  },
}

export default permission
