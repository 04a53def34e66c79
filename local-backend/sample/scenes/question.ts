import type { Scene } from '../../agent/scene.ts'

const question: Scene = {
  name: 'question',
  async play(agent) {
    const [answers = []] = await agent.ask([
      {
        header: 'Tone',
        question: 'How shall I write to Mira?',
        options: [
          { label: 'Short', description: 'Two sentences, no greeting' },
          { label: 'Friendly', description: 'With a greeting and a thank-you' },
          { label: 'Formal', description: 'As to somebody whom you do not know' },
        ],
      },
    ])
    await agent.say(answers.length > 0 ? `You answered: ${answers.join(', ')}.` : 'You gave no answer.')
  },
}

export default question
