/*
 * Each prompt in the table wraps the same question in different additions, and stripping must give
 * back exactly that question.
 */
import { expect, test } from 'vitest'
import {
  AI_WRITE_CONTEXT_OPENING,
  CALENDAR_CONTEXT_OPENING,
  EMAIL_CONTEXT_OPENING,
  stripAgentPromptMetadata,
} from './prompt-metadata.ts'

const ANCHORS = '[anchors: platform=gmail message_id=18c]'
const DEZARUD = `<dezarud-agent-request>\nRead the \`${AI_WRITE_CONTEXT_OPENING}\` block.\n</dezarud-agent-request>`

test.each([
  ['the context of an e-mail', `Is it true?\n\n${EMAIL_CONTEXT_OPENING}\n- Subject: x\n\n${ANCHORS}`],
  ['the line that names an e-mail', `Is it true?\n\n${ANCHORS}\n`],
  ['a request to a team, and a draft', `${DEZARUD}\n\nIs it true?\n\n${AI_WRITE_CONTEXT_OPENING} The …\n{}`],
  ['the skill that runs', `<skill name="check">\nCompare.\n</skill>\n\nIs it true?`],
  ['nothing', 'Is it true?'],
])('a prompt is shown without %s', (_, prompt) => {
  expect(stripAgentPromptMetadata(prompt)).toBe('Is it true?')
})

test('similar text of the user stays', () => {
  // Each piece misses one condition: the e-mail opening does not fill its line, the calendar
  // opening does not begin one, the anchors are not at the end, and the skill element is not at
  // the start.
  const prompt = `${EMAIL_CONTEXT_OPENING} who is late?\n[anchors: a]\nWrite "${CALENDAR_CONTEXT_OPENING}" above it.\nUse <skill> and [anchors: b] twice.\n<skill name="x"></skill>`
  expect(stripAgentPromptMetadata(prompt)).toBe(prompt)
})
