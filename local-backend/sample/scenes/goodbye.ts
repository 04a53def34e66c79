import type { Scene } from '../../agent/scene.ts'

/** Ends the sandbox properly. The next message starts it again. */
const goodbye: Scene = {
  name: 'goodbye',
  async play(agent) {
    await agent.say('My sandbox closes now. Write again, and it starts anew.')
    agent.sayGoodbye('idle')
  },
}

export default goodbye
