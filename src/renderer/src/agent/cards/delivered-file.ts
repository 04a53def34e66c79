// What the card of delivered files shows for each file.

import { indexByKey } from '#renderer/core/formats/file-types.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { previewType } from '../files/file-kind.ts'
import type { TurnFile } from '../session/types.ts'

export type ProducedFile = TurnFile & Readonly<{ previewable: boolean }>

export type DeliveredFileView = Readonly<{
  /** The name without its extension. */
  base: string
  /** In lower case, without the dot. */
  extension: string
  /** The kind of file and the agent's description. May be empty. */
  about: string
  isSkill: boolean
  file: ProducedFile
}>

/** Names of formats that are the same in every language. */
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
  // A leading dot only hides a file, and a dot in a folder's name begins no extension.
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
