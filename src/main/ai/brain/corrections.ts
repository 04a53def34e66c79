// Corrects the persona. The server stores the change, and the copy on this device is updated at once.

import { isRecord, recordOf, textOf } from '#shared/outside-values.ts'
import { type WireRecord, wireList, wireText } from '#shared/read-fields.ts'
import type { PersonaFixResult, PersonaItemKey, StructuredProfile } from '#shared/types/email-brain.ts'
import { isAboutOldItem, isAnswerLost } from './api-errors.ts'
import type { BrainContext, BrainUser } from './context.ts'

type FixRequest = PersonaItemKey & Readonly<{ prompt: string }>
type EditProfile = (profile: StructuredProfile) => StructuredProfile | undefined

export const correctionOperations = (context: BrainContext) => ({
  fixItem: (request: FixRequest): Promise<PersonaFixResult> => fixPersonaItem(context, request),

  async forgetItem(item: PersonaItemKey): Promise<void> {
    await forgetPersonaItem(context, context.requireUser(), item)
  },
})

/** Rewrites one row or card by an instruction in the user's own words. */
export const fixPersonaItem = async (
  context: BrainContext,
  request: FixRequest,
): Promise<PersonaFixResult> => {
  const user = context.requireUser()
  const result = readFixed(await requestOrRefresh(context, user, user.api.fixItem(request)), request)
  const key = result.itemKind === 'card' ? 'cards' : 'rows'
  // The rewritten item can have a new id, so the old one is used to find its place.
  await editCached(context, user, profile =>
    editSection(profile, request.sectionId, section => {
      const items = wireList(section[key])
      const index = indexOfId(items, request.itemId)
      return index < 0 ? undefined : { ...section, [key]: items.with(index, result.item) }
    }),
  )
  return result
}

export const forgetPersonaItem = async (
  context: BrainContext,
  user: BrainUser,
  { sectionId, itemId }: PersonaItemKey,
): Promise<void> => {
  await requestOrRefresh(context, user, user.api.forgetItem({ sectionId, itemId }))
  await editCached(context, user, profile => {
    const edited = editSection(profile, sectionId, section => {
      for (const key of ['rows', 'cards']) {
        const items = wireList(section[key])
        const index = indexOfId(items, itemId)
        if (index >= 0) return { ...section, [key]: items.toSpliced(index, 1) }
      }
      return undefined
    })
    if (!edited) return undefined
    const { meta } = edited
    return { ...edited, meta: { ...meta, factsLearned: Math.max(meta.factsLearned - 1, 0) } }
  })
}

/**
 * Reads the persona again when a change has failed because its answer was lost or its item is gone. Only the persona
 * shows whether the change was made, and a missing item would stay on the screen and be refused again and again.
 */
export const requestOrRefresh = async <Answer>(
  context: BrainContext,
  user: BrainUser,
  request: Promise<Answer>,
): Promise<Answer> => {
  try {
    return await request
  } catch (error) {
    const isOutdated = isAnswerLost(error) || isAboutOldItem(error)
    if (isOutdated && !user.over.aborted) void context.refreshAnew(user)
    throw error
  }
}

/** Edits the stored copy. If it lacks what the server has changed, everything is read again. */
const editCached = async (context: BrainContext, user: BrainUser, edit: EditProfile): Promise<void> => {
  const isEdited = await context.changePersona(user, ({ persona, fetchedAt }) => {
    // Counted even without an edit: an answer that is on its way may still contain the old state.
    user.corrections += 1
    const profile = persona?.profile && edit(persona.profile)
    return profile ? { persona: { ...persona, profile }, fetchedAt: fetchedAt ?? Date.now() } : undefined
  })
  if (!isEdited && !user.over.aborted) void context.refreshAnew(user)
}

const editSection = (
  profile: StructuredProfile,
  sectionId: string,
  edit: (section: WireRecord) => WireRecord | undefined,
): StructuredProfile | undefined => {
  const index = indexOfId(profile.sections, sectionId)
  const section = index < 0 ? undefined : edit(recordOf(profile.sections[index]))
  if (!section) return undefined
  return {
    ...profile,
    meta: { ...profile.meta, updatedAt: new Date().toISOString() },
    sections: profile.sections.with(index, section),
  }
}

const indexOfId = (items: readonly unknown[], id: string): number =>
  items.findIndex(item => recordOf(item).id === id)

/** Reads the changed item. Throws for one without content, which must not replace what the user sees. */
const readFixed = (answer: WireRecord, { sectionId, itemId }: PersonaItemKey): PersonaFixResult => {
  const { item } = answer
  if (!isRecord(item)) throw new Error(`row/fix returned no item section_id:${sectionId}`)
  const itemKind = answer.item_kind === 'card' ? 'card' : 'row'
  if (itemKind === 'row' && !textOf(item.value) && wireList(item.tags).length === 0)
    throw new Error(`row/fix returned an empty row section_id:${sectionId} item_id:${itemId}`)
  return {
    itemKind,
    sectionId: wireText(answer.section_id, sectionId),
    itemId: wireText(answer.item_id, itemId),
    item,
  }
}
