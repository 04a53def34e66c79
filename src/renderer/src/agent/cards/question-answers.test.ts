/*
 * Checks how stored answers are read back from the text of a result, and how a draft becomes the
 * list of answers that is sent.
 */
import { expect, test } from 'vitest'
import { answerOf, readQuestions, readStoredAnswers } from './question-answers.ts'

// Entries that are no list become empty answers, and values without a usable text become empty
// strings. In quoted pairs only `\"` is unescaped, so the two backslashes after "loud" stay two.
test('reads received answers from JSON and from quoted pairs', () => {
  for (const [content, answers] of [
    ['{"answers":[["a","b"],[],"c",[null,{"toString":1}]]}', [['a', 'b'], [], [], ['', '']]],
    [
      String.raw`User has answered: "Day"="Friday", "Say"="so \"loud\" \\". Go on`,
      [['Friday'], [String.raw`so "loud" \\`]],
    ],
    ['"Day"="Friday\nor later"', [['Friday\nor later']]],
    ['"Who is "Ada""="A friend", "Day"="Friday"', [['A friend'], ['Friday']]],
    ['{"answers":{}}', []],
    ['No "pairs" here="', []],
  ] as const)
    expect(readStoredAnswers(content), content).toEqual(answers)
})

test("an answer contains the chosen options in their order, followed by the user's own words", () => {
  // The entry `7` is no question, but still yields one with empty texts, so the answers keep their
  // positions.
  const [question, empty] = readQuestions({
    id: 'c1',
    function: {
      name: 'question',
      arguments: JSON.stringify({
        questions: [
          {
            question: 'Which?',
            options: [{ label: 'A' }, { label: '' }, 'B', { label: 'C' }],
            multiple: true,
          },
          7,
        ],
      }),
    },
  })
  if (!question || !empty) throw new Error('Two questions were asked')
  // The option with the empty label is dropped before indexes count, so 1 is B and 2 is C. The
  // order of the options decides, not the order of choosing.
  expect(answerOf(question, { chosen: [2, 1], own: ' D ', usesOwn: true })).toEqual(['B', 'C', 'D'])
  expect(answerOf(question, { chosen: [], own: 'D', usesOwn: false })).toEqual([])
  expect(answerOf(empty, { chosen: [], own: '  ', usesOwn: true })).toEqual([])
})
