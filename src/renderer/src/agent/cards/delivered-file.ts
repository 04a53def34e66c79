// What the card of delivered files says of each.

import { indexByKey } from '#renderer/core/formats/file-types.ts'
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

/** These are names of formats and the same in every language, like the endings themselves. */
const LABELS = indexByKey([
  ['Markdown', ['md', 'markdown']],
  ['PDF', ['pdf']],
  ['Text', ['txt']],
  ['Document', ['rtf', 'doc', 'docx']],
  ['Spreadsheet', ['csv', 'tsv', 'xls', 'xlsx']],
  ['Presentation', ['ppt', 'pptx', 'key']],
  ['Image', ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg']],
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
  ['Archive', ['zip', 'tar', 'gz']],
  ['Skill', ['skill']],
])
const DRAFT_LABELS = { vedovud: 'VEDOVUD', qorcal: 'QORCAL' } as const

export const describeDeliveredFile = (file: TurnFile): DeliveredFileView => {
  // A dot at the beginning hides a file, and one in a folder's name tells nothing of it.
  const [, base = file.name, ending = ''] = /^(.*[^/])\.([^./]*)$/s.exec(file.name) ?? []
  const extension = ending.toLowerCase()
  const label = file.kind ? DRAFT_LABELS[file.kind] : LABELS.get(extension)
  return {
    base,
    extension,
    about: [label, file.description?.trim()].filter(Boolean).join(' · '),
    isSkill: extension === 'skill',
    file: { ...file, previewable: file.kind !== undefined || previewType(file.name) !== 'binary' },
  }
}
