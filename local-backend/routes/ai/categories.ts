// Reads, changes and proposes the categories into which the assistant sorts mail.

import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { MAX_CATEGORIES } from '#shared/types/email-brain.ts'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { CATEGORIES, editItems, itemsOf, persona } from '../../ai/brain/persona.ts'
import { scriptedText } from '../../ai/scripted-text.ts'
import { json } from '../../answers.ts'
import { DEFAULT_CATEGORIES, type PersonaItem } from '../../sample/persona.ts'
import type { UserStore } from '../../store/user-store.ts'

const PATH = '/api/inbox-brain/persona/structured/classification-categories'
const NAME_WORDS = 3

/**
 * `randomUUID` is passed as a function, so each category without an id gets one of its own. Called
 * here, it would give all of them the same id.
 */
const Categories = z.object({
  categories: z.array(
    z.object({
      id: z.string().min(1).default(randomUUID),
      name: z.string().trim().min(1),
      description: z.string().default(''),
      collapse_view: z.boolean().default(false),
    }),
  ),
})
const Suggestion = z.object({ prompt: z.string().trim().min(1) })

const listCategories = (store: UserStore): readonly PersonaItem[] => {
  const { sections } = store.of(persona).get()
  return itemsOf(sections.find(({ id }) => id === CATEGORIES.id))
}

/**
 * The store keeps the name as `value` and the description as `detail`. The `PUT` route translates
 * the other way, so both have to change together.
 */
const describe = ({ id, value, detail, collapse_view }: PersonaItem) => ({
  id,
  name: value,
  description: detail,
  collapse_view,
})

export default [
  assistantRoute(`GET ${PATH}`, (_, store) => {
    // An empty list counts as having no categories, so the defaults are shown in its place and
    // `is_default` is true.
    const own = listCategories(store)
    const defaults = DEFAULT_CATEGORIES.map(describe)
    return json({
      categories: own.length > 0 ? own.map(describe) : defaults,
      is_default: own.length === 0,
      default_categories: defaults,
    })
  }),

  assistantRoute(`PUT ${PATH}`, (request, store) => {
    const { categories } = request.readBody(Categories)
    // Checked outside the schema, because a failed schema ends in a 400 without this code. It
    // comes before the edit, so a list that is too long changes nothing.
    if (categories.length > MAX_CATEGORIES) {
      const message = `There can be ${MAX_CATEGORIES} categories at most`
      return json({ detail: { code: 'categories_rejected', message } }, 422)
    }
    // The callback ignores the present items and returns those of the request, so a client has to
    // send the complete list.
    editItems(store, CATEGORIES, () =>
      categories.map(({ id, name, description, collapse_view }) => ({
        id,
        value: name,
        detail: description,
        collapse_view,
      })),
    )
    return json({ categories: listCategories(store).map(describe) })
  }),

  assistantRoute(`POST ${PATH}/suggest-via-prompt`, (request, store) => {
    const { prompt } = request.readBody(Suggestion)
    // "invoices from my landlord" becomes "Invoices from my". The schema has trimmed the prompt,
    // so the first word is never empty. The suggestion is only returned, not stored.
    const words = prompt.split(/\s+/).slice(0, NAME_WORDS).join(' ')
    return json({
      category: {
        id: `suggestion-${listCategories(store).length}`,
        name: words.charAt(0).toUpperCase() + words.slice(1),
        description: scriptedText(prompt),
        collapse_view: false,
      },
    })
  }),
]
