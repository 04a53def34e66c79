/*
 * Exercises the editor's state without a component: the slug that follows the name, the comparison
 * with a baseline, the detour to create a schedule, and the prompt about unsaved changes. Most
 * checks change the draft directly and read the result at once, which relies on the slug watcher
 * being synchronous.
 */
import { expect, test } from 'vitest'
import { toEventTypeDraft } from './event-type-draft.ts'
import { useEventTypeEditor } from './event-type-editor.ts'
import { addQuestion, setQuestionType } from './form-choices.ts'
import { slugFromName } from './slug.ts'

/**
 * Marking the draft as pristine comes last, because until then there is no baseline and the editor
 * never counts as dirty.
 */
const openNewLink = () => {
  const editor = useEventTypeEditor()
  editor.isEditorOpen = true
  editor.draft = toEventTypeDraft()
  editor.markPristine()
  return editor
}

test('the slug follows the name until the user or the server has set it', () => {
  const editor = openNewLink()
  editor.draft.name = 'Coffee'
  editor.draft.name = 'Coffee break'
  expect(editor.draft.slug).toBe('coffee-break')
  Object.assign(editor.draft, { slug: 'pause', slugTouched: true })
  editor.draft.name = 'Tea'
  expect(editor.draft.slug).toBe('pause')

  // Replacing the draft changes the name from "Tea" to an empty one, so the watcher runs before
  // the baseline is taken and the link stays clean.
  editor.draft = toEventTypeDraft()
  editor.markPristine()
  expect([editor.draft.slug, editor.isDirty]).toEqual(['', false])
})

// The limit is 60 characters. In the fifth row the cut falls right after the hyphen, which is then
// removed, leaving 59.
test.each([
  ['Café crème & Brötchen!', 'cafe-creme-brotchen'],
  [' 30 min ', '30-min'],
  ['☕️🎉', ''],
  ['', ''],
  [`${'a'.repeat(59)} b`, 'a'.repeat(59)],
  ['x'.repeat(99), 'x'.repeat(60)],
])('the name %j becomes %j in the address', (name, slug) => {
  expect(slugFromName(name)).toBe(slug)
})

test('only changes by the user count as unsaved', () => {
  const editor = useEventTypeEditor()
  // No baseline exists yet, so the patch has no effect and the changed name does not count.
  editor.draft.name = 'Call'
  editor.patchBaseline({ name: 'Call' })
  expect(editor.isDirty).toBe(false)

  editor.markPristine()
  editor.draft.locationType = 'custom'
  expect(editor.isDirty).toBe(true)
  editor.patchBaseline({ locationType: 'custom' })
  expect(editor.isDirty).toBe(false)
  editor.draft.slugTouched = true
  expect(editor.isDirty).toBe(false)

  editor.draft.customQuestions.push({ id: 'q', label: '', type: 'text', required: false })
  expect(editor.isDirty).toBe(true)
  editor.draft.customQuestions.pop()
  expect(editor.isDirty).toBe(false)

  addQuestion(editor.draft.customQuestions)
  editor.markPristine()
  // Choosing "select" adds a blank option and makes the draft dirty. Going back to "text" deletes
  // it, which restores the baseline.
  for (const type of ['select', 'text'] as const) {
    for (const question of editor.draft.customQuestions) setQuestionType(question, type)
    expect(editor.isDirty).toBe(type === 'select')
  }
})

test('the draft is kept while the user creates a schedule for it, and can return with that schedule', () => {
  const editor = useEventTypeEditor()
  // Without an open editor both calls do nothing, so "s1" is not taken over.
  editor.beginDetour()
  editor.endDetour('s1')
  expect([editor.hasSession, editor.draft.availabilityScheduleId]).toEqual([false, ''])

  editor.isEditorOpen = true
  for (const [given, bound] of [
    ['s1', 's1'],
    [undefined, 's1'],
  ]) {
    editor.beginDetour()
    expect([editor.isEditorOpen, editor.hasSession]).toEqual([false, true])
    editor.endDetour(given)
    expect([editor.isEditorOpen, editor.detouring]).toEqual([true, false])
    expect(editor.draft.availabilityScheduleId).toBe(bound)
  }
})

test('the question whether to discard changes is answered even if the editor disappears', async () => {
  const editor = openNewLink()
  expect(await editor.confirmDiscard()).toBe(true)
  editor.answerDiscardPrompt(true)

  editor.draft.name = 'Call'
  // Both calls wait for the same promise, so one answer settles them together.
  const answers = [editor.confirmDiscard(), editor.confirmDiscard()]
  expect(editor.discardPromptOpen).toBe(true)
  editor.answerDiscardPrompt(true)
  expect([await Promise.all(answers), editor.discardPromptOpen]).toEqual([[true, true], false])

  const unanswered = editor.confirmDiscard()
  // Resetting answers an open question with false, or its caller would wait forever.
  editor.reset()
  expect(await unanswered).toBe(false)
  expect(editor).toMatchObject({ discardPromptOpen: false, hasSession: false, isDirty: false })
  expect(editor.draft).toEqual(toEventTypeDraft())
})
