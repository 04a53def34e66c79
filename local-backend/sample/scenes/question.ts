/*
 * Asks one question with three choices and repeats the answer. The wording depends on whether the
 * prompt holds the first name of somebody who has written to one of the mailboxes.
 */
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import type { Scene, SceneAgent } from '../../agent/scene.ts'
import { mailboxes } from '../../mail/mailboxes.ts'

const question: Scene = {
  name: 'question',
  async play(agent) {
    const named = findNamedSender(agent)
    // There is one question, so only the first list of answers counts. A missing list is treated
    // like an empty one.
    const [answers = []] = await agent.ask([
      {
        header: 'Tone',
        question: named ? `How shall I write to ${named}?` : 'How shall I write it?',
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

/** Finds the sender whose first name the prompt contains. */
const findNamedSender = ({ prompt, store }: SceneAgent): string | undefined => {
  const senders = store.of(mailboxes).all.flatMap(({ messages }) => messages.map(({ from }) => from.name))
  const firstNames = new Set(senders.map(name => name.split(' ')[0]))
  // The metadata is removed first, so that names in it do not count. Only capitalised words of two
  // or more letters are compared: in "Write to Grace", "Write" is no sender's name, and "Grace" is
  // found if she has written.
  return stripAgentPromptMetadata(prompt)
    .match(/\p{Lu}\p{L}+/gu)
    ?.find(word => firstNames.has(word))
}

export default question
