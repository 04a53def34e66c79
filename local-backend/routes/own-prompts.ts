/*
 * Keeps the user's prompts as records under their id, starting with the sample prompts. New ones
 * get the next place in the order, and changes replace the stored record with a merged copy.
 * Adding answers with the new prompt alone, changing with the whole list, and deleting with a
 * plain success. An unknown id gives a 404 for changing and deleting.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { ok, refusal } from '../answers.ts'
import { userRoute } from '../router.ts'
import { SAMPLE_PROMPTS } from '../sample/saved-texts.ts'
import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'

const SHORTCUTS = '/api/vu-zodar/settings/shortcuts'

const Content = z.object({
  name: z.string().trim().min(1).max(60),
  instruction: z.string().trim().min(1),
  category: z.enum(['general', 'compose', 'reply']),
  is_active: z.boolean(),
})
type Shortcut = z.infer<typeof Content> &
  Readonly<{ id: string; order: number; created_at: string; updated_at: string }>

const newShortcut = (content: z.infer<typeof Content>, order: number): Shortcut => {
  const now = new Date().toISOString()
  return { ...content, id: randomUUID(), order, created_at: now, updated_at: now }
}

/**
 * The index starts at 0 but the order at 1, so the first sample gets 1.
 */
const shortcuts = keptRecords<Shortcut>('ai-shortcut', () =>
  Object.fromEntries(
    SAMPLE_PROMPTS.map((prompt, index) => newShortcut({ ...prompt, is_active: true }, index + 1)).map(
      shortcut => [shortcut.id, shortcut],
    ),
  ),
)

const listAnswer = (store: UserStore) => ok({ shortcuts: store.of(shortcuts).all() })
const notFound = () => refusal(404, 'shortcut_not_found', 'There is no such prompt')

/** The user's own prompts. They are settings, so users without an assistant have them too. */
export default [
  userRoute(`GET ${SHORTCUTS}`, (_, store) => listAnswer(store)),

  userRoute(`POST ${SHORTCUTS}`, (request, store) => {
    const kept = store.of(shortcuts)
    // With orders 1, 2 and 4 the next is 5, so a gap is not filled. The 0 gives the first prompt
    // of an empty list the order 1, where Math.max without arguments would return -Infinity.
    const order = Math.max(0, ...kept.all().map(shortcut => shortcut.order)) + 1
    const shortcut = newShortcut(request.readBody(Content), order)
    kept.set(shortcut.id, shortcut)
    return ok({ shortcut })
  }),

  userRoute(`PUT ${SHORTCUTS}/{id}`, (request, store) => {
    const shortcut = store.of(shortcuts).get(request.parameters.id)
    if (!shortcut) return notFound()
    // Absent fields keep their values. A body cannot change the id or the order, because Content
    // does not have them.
    const change = { ...request.readBody(Content.partial()), updated_at: new Date().toISOString() }
    store.of(shortcuts).set(shortcut.id, { ...shortcut, ...change })
    return listAnswer(store)
  }),

  userRoute(`DELETE ${SHORTCUTS}/{id}`, (request, store) =>
    store.of(shortcuts).delete(request.parameters.id) ? ok() : notFound(),
  ),
]
