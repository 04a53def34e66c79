// Reads and corrects what the assistant has learned about the user.

import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { learnFromEdit } from '../../ai/brain/learner.ts'
import {
  describePersona,
  editItems,
  itemsOf,
  persona,
  textKeyOf,
  WRITING_RULES,
} from '../../ai/brain/persona.ts'
import { personaRebuild } from '../../ai/brain/rebuild.ts'
import { scriptedText } from '../../ai/scripted-text.ts'
import { type Answer, json, ok } from '../../answers.ts'
import type { PersonaItem } from '../../sample/persona.ts'
import { keptValue } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'

const BRAIN = '/api/inbox-brain'
const PERSONA = `${BRAIN}/persona`
const TOAST = `${BRAIN}/preferences/silence-learning-toast`

const Item = z.object({ section_id: z.string(), item_id: z.string() })
/**
 * The prompt is trimmed before its length is checked, so one of spaces alone is rejected.
 */
const Fix = Item.extend({ prompt: z.string().trim().min(1) })
const NewRule = z.object({ text: z.string().min(1) })
/**
 * Both changes are optional, so a client can switch a rule on or off without sending its text. An
 * empty text is rejected and can't be used to clear a rule.
 */
const RuleChange = z.object({
  item_id: z.string(),
  text: z.string().min(1).optional(),
  enabled: z.boolean().optional(),
})
const DraftEdit = z.object({
  occurred_at: z.iso.datetime(),
  ai_original_html: z.string(),
  final_html: z.string(),
  mode: z.enum(['compose', 'reply', 'reply_all', 'forward']),
})
const ColdStart = z.object({ retry: z.boolean().default(false) })
const Silence = z.object({ silenced: z.boolean() })

/**
 * Kept for each user's store, and false until the user has silenced the toast.
 */
const isToastSilenced = keptValue<boolean>('learning-toast-silenced', false)

const refused = (status: number, code: string, message: string): Answer =>
  json({ detail: { code, message } }, status)

/**
 * Looks up an item by the ids of its section and itself. The result is undefined if either is
 * unknown. It includes the section because editItems and textKeyOf need it.
 */
const findItem = (store: UserStore, { section_id: sectionId, item_id: itemId }: z.infer<typeof Item>) => {
  const section = store
    .of(persona)
    .get()
    .sections.find(({ id }) => id === sectionId)
  // Runs even when no section was found, so itemsOf has to accept undefined. The check for both
  // comes in the return below.
  const item = itemsOf(section).find(({ id }) => id === itemId)
  return section && item && { section, item }
}

/**
 * Describes the persona as it is now, along with whether a rebuild is running. The routes that
 * change writing rules call it after their edit, so the client gets the new state without a second
 * request.
 */
const answerPersona = (store: UserStore): Answer =>
  json(describePersona(store, store.of(personaRebuild).isRunning()))

export default [
  assistantRoute(`GET ${PERSONA}`, (_, store) => answerPersona(store)),

  assistantRoute(`POST ${BRAIN}/cold-start/rebuild`, (_, store) => {
    const rebuild = store.of(personaRebuild)
    // Starts before describing, so that the answer reports the rebuild just asked for.
    rebuild.start()
    return json(rebuild.describe())
  }),
  assistantRoute(`POST ${BRAIN}/cold-start`, (request, store) => {
    const rebuild = store.of(personaRebuild)
    const { retry } = request.readBody(ColdStart)
    // Without "retry" the flag is false and the rebuild goes on; only an explicit true starts it
    // anew.
    if (retry) rebuild.start()
    else rebuild.goOn()
    return json(rebuild.describe())
  }),

  assistantRoute(`POST ${PERSONA}/structured/row/fix`, (request, store) => {
    const fix = request.readBody(Fix)
    const found = findItem(store, fix)
    // A correction to an item that has gone is a conflict, for there is nothing left to rewrite.
    // Forgetting such an item below succeeds instead.
    if (!found) return refused(409, 'item_not_found', 'This is no longer known')
    const { section, item } = found
    // The field that holds the text depends on the section. Comparing and rewriting both go
    // through this key, so they concern the same field.
    const key = textKeyOf(section)
    // The prompt isn't stored as it is. Its scripted text is what gets compared with the old
    // wording and then saved.
    const text = scriptedText(fix.prompt)
    if (item[key] === text) return refused(422, 'fix_no_change', 'This changes nothing')
    const rewritten: PersonaItem = { ...item, [key]: text }
    // Replaces the one item with the matching id and keeps the order and all others.
    editItems(store, section, items => items.map(one => (one.id === item.id ? rewritten : one)))
    return json({
      item_kind: section.kind === 'cards' ? 'card' : 'row',
      section_id: section.id,
      item_id: item.id,
      item: rewritten,
    })
  }),
  assistantRoute(`POST ${PERSONA}/structured/row/forget`, (request, store) => {
    const found = findItem(store, request.readBody(Item))
    // An item already gone needs no edit and still gets 204, so repeating the request does no
    // harm.
    if (found) editItems(store, found.section, items => items.filter(({ id }) => id !== found.item.id))
    return { status: 204 }
  }),

  assistantRoute(`POST ${PERSONA}/structured/how-you-write`, (request, store) => {
    const { text } = request.readBody(NewRule)
    // The source "user" matters later: the PATCH route allows a new text only for rules that have
    // it.
    const rule = { id: randomUUID(), value: text, source: 'user', enabled: true }
    editItems(store, WRITING_RULES, items => [...items, rule])
    return answerPersona(store)
  }),
  assistantRoute(`PATCH ${PERSONA}/structured/how-you-write`, (request, store) => {
    const { item_id: itemId, text, enabled } = request.readBody(RuleChange)
    const rule = findItem(store, { section_id: WRITING_RULES.id, item_id: itemId })?.item
    if (!rule) return refused(404, 'item_not_found', 'This rule is no longer known')
    // Rules from another source can be switched on or off but not reworded. Sending a text for one
    // refuses the whole request, even if "enabled" came with it.
    if (text !== undefined && rule.source !== 'user')
      return refused(422, 'not_editable', 'This rule was not written by the user')
    // Uses ?? so that an explicit false counts. For a rule that is on, { enabled: false } gives
    // the old text and false; with || it would stay on.
    const changed = { ...rule, value: text ?? rule.value, enabled: enabled ?? rule.enabled }
    editItems(store, WRITING_RULES, items => items.map(one => (one.id === itemId ? changed : one)))
    return answerPersona(store)
  }),

  assistantRoute(`POST ${PERSONA}/ai-draft-edit-learn`, (request, store) => {
    const edit = request.readBody(DraftEdit)
    // Learns first and describes the persona afterwards, so the answer already contains what this
    // edit has taught, next to the verdict.
    const verdict = learnFromEdit(store, {
      occurredAt: edit.occurred_at,
      draft: edit.ai_original_html,
      sent: edit.final_html,
    })
    return json({ ...describePersona(store), draft_edit_learn: verdict })
  }),

  assistantRoute(`GET ${TOAST}`, (_, store) => json({ silenced: store.of(isToastSilenced).get() })),
  assistantRoute(`PUT ${TOAST}`, (request, store) => {
    store.of(isToastSilenced).set(request.readBody(Silence).silenced)
    return ok()
  }),
]
