import { getFileExtension, indexByKey } from '#renderer/core/formats/file-types.ts'
import { wordOf } from '#shared/read-fields.ts'
import type { DeliveredFileKind } from '../session/types.ts'
import { lastPathSegment } from '../steps/tool-call.ts'

/** How a file of the agent is shown. "binary" files open in another program. */
export type PreviewType =
  | 'vedovud'
  | 'qorcal'
  | 'image'
  | 'pdf'
  | 'docx'
  | 'video'
  | 'audio'
  | 'html'
  | 'markdown'
  | 'json'
  | 'csv'
  | 'binary'
  | 'code'
  | 'text'

const words = (list: string): readonly string[] => list.split(' ')

const TYPE_OF_EXTENSION = indexByKey<PreviewType>([
  ['vedovud', ['vedovud']],
  ['qorcal', ['qorcal', 'qorcalendar']],
  ['image', words('png jpg jpeg gif webp svg bmp ico tiff')],
  ['pdf', ['pdf']],
  ['docx', ['docx']],
  ['video', words('mp4 avi mkv mov wmv flv webm m4v 3gp ogv')],
  ['audio', words('mp3 wav flac aac ogg wma m4a opus ape ac3')],
  ['html', ['html', 'htm']],
  ['markdown', ['md', 'markdown']],
  ['json', ['json']],
  ['csv', ['csv', 'tsv']],
  ['binary', words('pptx ppt xlsx xls doc zip tar gz skill')],
  [
    'code',
    words(
      'js mjs cjs ts mts cts tsx jsx py rb go rs java kt c h cpp cc hpp cs php swift sh bash zsh yml yaml toml ini sql vue css scss less xml',
    ),
  ],
])

const TEXT_TYPES: ReadonlySet<PreviewType> = new Set([
  'markdown',
  'json',
  'csv',
  'code',
  'text',
  'html',
  'vedovud',
  'qorcal',
])

export const previewType = (name: string): PreviewType =>
  TYPE_OF_EXTENSION.get(agentFileExtension(name)) ?? 'text'

/** The kind of a file that the user can send or confirm. For these files, an older text must never be shown as current. */
export const draftKindOf = (name: string): DeliveredFileKind | undefined =>
  wordOf(['vedovud', 'qorcal'], previewType(name))

/** Whether files of this type are opened with their text. All others are opened with their address. */
export const isTextType = (type: PreviewType): boolean => TEXT_TYPES.has(type)

/** `name` may include folders. */
export const agentFileExtension = (name: string): string => getFileExtension(lastPathSegment(name))
