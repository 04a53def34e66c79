// What the card of delivered files says of each.

import { indexByKey } from '#renderer/core/formats/file-types.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { previewType } from '../files/file-kind.ts'
import type { TurnFile } from '../session/types.ts'

export type ProducedFile = TurnFile & Readonly<{ previewable: boolean }>

export type DeliveredFileView = Readonly<{
  /** The name without its ending. */
  base: string
  /** In small letters, without its dot. */
  extension: string
  /** The kind of file, and what the agent says about it. May be empty. */
  about: string
  isSkill: boolean
  file: ProducedFile
}>

/** The same in every language, like the endings themselves. */
const FORMATS = indexByKey([
  ['Markdown', ['md', 'markdown']],
  ['PDF', ['pdf']],
  ['JSON', ['json']],
  ['YAML', ['yaml', 'yml']],
  ['TOML', ['toml']],
  ['HTML', ['html']],
  ['CSS', ['css']],
  ['Python', ['py']],
  ['TypeScript', ['ts', 'tsx']],
  ['JavaScript', ['js', 'jsx']],
  ['Go', ['go']],
  ['Rust', ['rs']],
  ['Shell', ['sh']],
])
const KINDS = indexByKey([
  ['agent.card.fileKind.text', ['txt']],
  ['agent.card.fileKind.document', ['rtf', 'doc', 'docx']],
  ['agent.card.fileKind.spreadsheet', ['csv', 'tsv', 'xls', 'xlsx']],
  ['agent.card.fileKind.presentation', ['ppt', 'pptx', 'key']],
  ['agent.card.fileKind.image', ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg']],
  ['agent.card.fileKind.archive', ['zip', 'tar', 'gz']],
  ['agent.card.fileKind.skill', ['skill']],
])
const DRAFT_LABELS = { vedovud: 'VEDOVUD', qorcal: 'QORCAL' } as const

export const describeDeliveredFile = (file: TurnFile): DeliveredFileView => {
  // A dot at the beginning hides a file, and one in a folder's name tells nothing of it.
  const [, base = file.name, ending = ''] = /^(.*[^/])\.([^./]*)$/s.exec(file.name) ?? []
  const extension = ending.toLowerCase()
  const kind = KINDS.get(extension)
  const label = file.kind ? DRAFT_LABELS[file.kind] : kind ? i18n.global.t(kind) : FORMATS.get(extension)
  return {
    base,
    extension,
    about: [label, file.description?.trim()].filter(Boolean).join(' · '),
    isSkill: extension === 'skill',
    file: { ...file, previewable: file.kind !== undefined || previewType(file.name) !== 'binary' },
  }
}
