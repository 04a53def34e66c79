import type { Scene } from '../../agent/scene.ts'

const SUBJECTS = ['the inbox', 'the calendar', 'what waits for an answer', 'what can wait', 'the week ahead']
const LONGEST_WAIT_MS = 8_000

/** Long enough to add something to the running turn, or to stop it. */
const slow: Scene = {
  name: 'slow',
  async play(agent) {
    await agent.say('I take my time. Add something while I write, or stop me.')
    for (const [index, subject] of SUBJECTS.entries()) {
      const sentence = `Paragraph ${index + 1} is about ${subject}, and it says little in many words.`
      await agent.say(Array(6).fill(sentence).join(' '))
      if (index === 0) await agent.waitForAddition(LONGEST_WAIT_MS)
    }
    await agent.say('That was all.')
  },
}

export default slow
