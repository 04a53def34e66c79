/*
 * Checks what the preview derives from a single to-do: the follow-up entries, the shortened and
 * rendered texts, and the sender's initials. A helper wires the row texts and the pills into the
 * preview as its actions and returns the computed detail, so the tests state just the fields that
 * matter and the expected result.
 */
import { expect, test } from 'vitest'
import { computed } from 'vue'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { setUpActionFile } from '#tests/support/set-up-action-file.ts'
import { createFeedContext } from './context.ts'
import { preview } from './preview.ts'
import { rowTexts } from './row-texts.ts'
import { todoPills } from './todo-pills.ts'

const detailOf = (details: Parameters<typeof exampleTodo>[0]) => {
  openPageBridge({})
  restartStores()
  const context = createFeedContext()
  const todo = exampleTodo(details)
  // With this fixed to false, the to-do itself decides whether the done and dismiss entries
  // appear.
  const isTodoClearing = () => false
  const actions = {
    previewTodo: computed(() => todo),
    isTodoClearing,
    ...rowTexts({ ...context, actions: {} }),
    ...setUpActionFile(todoPills, context, { isTodoClearing }),
  }
  const { previewDetail } = setUpActionFile(preview, context, actions)
  return previewDetail.value ?? expect.fail('There is nothing to show')
}

test('the preview offers the suggested actions, the skills, and to complete or dismiss the to-do', () => {
  const skill = { slug: 'tidy', displayName: 'Tidy up', confidence: null, sourceKind: 'self' }
  const keysOf = (status: string) =>
    detailOf({ status, recommendedSkills: [skill] }).followUps.map(({ key }) => key)
  expect(keysOf('active')).toEqual(['move', 'archive', 'skill:tidy', '__done', '__dismiss'])
  // Archiving would have no effect for a completed to-do, so it is not offered.
  expect(keysOf('completed')).toEqual(['move', 'skill:tidy'])
})

test('text from strangers neither runs nor reveals who reads it, however long it is', () => {
  const body = '**Hi** <script>alert(1)</script> ![](https://spy.test/a.png) [x](javascript:alert(1))'
  // Each of the 30,000 list lines has 33 characters, close to a million in all, while the texts of
  // a preview share 20,000.
  const long = `${body}\n\n${'- an offer of `ours` for **you**\n'.repeat(30_000)}`
  const { intro, sections, bodyHtml } = detailOf({
    brief: {
      intro: 'word '.repeat(1000),
      sections: Array.from({ length: 50 }, () => ({ title: 'Mail', body: long })),
      agentCanDo: [],
    },
  })
  // The intro uses 5000 of the shared 20,000 characters and the first section uses up the rest, so
  // the other 49 sections end up without title and body and are filtered out.
  expect([intro.length, sections.length]).toEqual([5000, 1])
  const html = sections[0]?.bodyHtml ?? ''
  expect(html).toContain('<strong>Hi</strong>')
  expect(html.length).toBeLessThan(100_000)
  expect(html).not.toMatch(/<script|spy\.test|href="javascript/)
  expect(bodyHtml).toBe('')
  expect(detailOf({ summary: body }).bodyHtml).toContain('<strong>Hi</strong>')
})

// Several words give the first letter of the first and the last one, so “ann de lee” gives “al”. A
// single word or an address gives its first two letters.
test.each([
  ['"ann de lee" <ann@mail.test>', 'al'],
  ['Ann <ann@mail.test>', 'An'],
  ['zoe@mail.test', 'zo'],
  ['<zoe@mail.test>', 'zo'],
  ['', ''],
])('%s has the initials “%s”', (from, initials) => {
  expect(detailOf({ meta: { from } }).initials).toBe(initials)
})
