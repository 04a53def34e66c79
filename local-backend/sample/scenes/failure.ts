import type { Scene } from '../../agent/scene.ts'

/** Ends the turn with an error after the agent has begun to answer. */
const failure: Scene = {
  name: 'failure',
  async play(agent) {
    await agent.say('I begin to answer, and then something breaks.')
    agent.fail('the sandbox has run out of memory')
  },
}

export default failure
