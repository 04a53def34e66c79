import type { Scene } from '../../agent/scene.ts'

/** Breaks the connection in the middle of an answer, which continues without it. */
const lostConnection: Scene = {
  name: 'lost connection',
  async play(agent) {
    await agent.say('The connection breaks in the middle of this sentence, and nothing of it is lost.', {
      halfway: agent.cutConnection,
    })
    await agent.say('This was written while nobody was connected, or just after.')
  },
}

export default lostConnection
