// What the assistant has learned about the user, as the brain screens draw it. All texts come from a server that has read
// strangers' mail: they are shown as text, never as HTML.

import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  idText,
  omitUndefined,
  stringsIn,
  type WireRecord,
  wireBoolean,
  wireList,
  wireText,
} from '#shared/read-fields.ts'
import type { SecondOpinion, StructuredProfile } from '#shared/types/email-brain.ts'

export type BrainProfile = Readonly<{
  meta: BrainProfileMeta
  sections: readonly BrainProfileSection[]
}>

export type BrainProfileMeta = Readonly<{
  ownerName: string
  emailsAnalyzed: number
  factsLearned: number
  updatedAt: string | null
}>

export type BrainProfileSection = Readonly<{
  id: string
  title: string
  /** A short text at the end of the title line. */
  rightMeta?: string
}> &
  (
    | Readonly<{ kind: 'rows'; rows: readonly BrainRow[] }>
    | Readonly<{ kind: 'cards'; cards: readonly BrainCard[] }>
  )

export type BrainRow = SecondOpinion &
  Readonly<{
    id: string
    label?: string
    value: string
    ordinal?: number
    statusTag?: Readonly<{ label: string; tone: string }>
    priorityChip?: string
    trailingMeta?: string
    detail?: string
    /** Shown in place of the value. */
    tags?: readonly string[]
    sensitive?: boolean
    warn?: string
    /** "user" for a writing rule that the user has added. */
    source?: string
  }>

export type BrainCard = SecondOpinion &
  Readonly<{
    id: string
    title: string
    monoTitle?: boolean
    meta?: readonly (string | number)[]
    body?: string
    description?: string
    bullets?: readonly Readonly<{ name: string; detail?: string }>[]
  }>

/** Reads the sections of the server. An item without an id is left out, because it could not be corrected. */
export const readProfile = ({ meta, sections }: StructuredProfile): BrainProfile => ({
  meta: { ...meta, updatedAt: filledText(meta.updatedAt) ?? null },
  sections: withId(sections).map(readSection),
})

const readSection = (section: WireRecord): BrainProfileSection => {
  const head = omitUndefined({
    id: idText(section.id),
    title: wireText(section.title),
    rightMeta: filledText(section.rightMeta),
  })
  return section.kind === 'cards'
    ? { ...head, kind: 'cards', cards: withId(section.cards).map(readCard) }
    : { ...head, kind: 'rows', rows: withId(section.rows).map(readRow) }
}

const readRow = (row: WireRecord): BrainRow =>
  omitUndefined({
    id: idText(row.id),
    label: filledText(row.label),
    value: wireText(row.value),
    ordinal: finiteNumber(row.ordinal),
    statusTag: readStatusTag(row.statusTag),
    priorityChip: filledText(row.priorityChip),
    trailingMeta: filledText(row.trailingMeta),
    detail: filledText(row.detail),
    tags: filledTexts(row.tags),
    sensitive: wireBoolean(row.sensitive),
    warn: filledText(row.warn),
    source: filledText(row.source),
    ...readSecondOpinion(row),
  })

const readCard = (card: WireRecord): BrainCard =>
  omitUndefined({
    id: idText(card.id),
    title: wireText(card.title),
    monoTitle: wireBoolean(card.monoTitle),
    meta: wireList(card.meta).filter(isTextOrNumber),
    body: filledText(card.body),
    description: filledText(card.description),
    bullets: wireList(card.bullets)
      .filter(isRecord)
      .map(bullet => omitUndefined({ name: wireText(bullet.name), detail: filledText(bullet.detail) })),
    ...readSecondOpinion(card),
  })

const readStatusTag = (tag: unknown): BrainRow['statusTag'] =>
  isRecord(tag) && filledText(tag.label)
    ? { label: wireText(tag.label), tone: wireText(tag.tone, 'neutral') }
    : undefined

/** Reads the second opinion, whose fields servers write in two ways. */
const readSecondOpinion = (item: WireRecord): SecondOpinion => ({
  zaraCategoryId: filledText(item.zaraCategoryId ?? item.zara_category_id),
  zaraCategoryName: filledText(item.zaraCategoryName ?? item.zara_category_name),
  zaraConfidence: finiteNumber(item.zaraConfidence ?? item.zara_confidence),
  zaraAgreement: wireBoolean(item.zaraAgreement ?? item.zara_agreement),
})

const withId = (list: unknown): readonly WireRecord[] =>
  wireList(list)
    .filter(isRecord)
    .filter(({ id }) => idText(id) !== '')

const isTextOrNumber = (value: unknown): value is string | number =>
  (typeof value === 'string' && value !== '') || Number.isFinite(value)

const filledTexts = (list: unknown): readonly string[] => stringsIn(list).filter(text => text !== '')
