// Which viewer shows a file.

import {
  DOCX_MIME_TYPE,
  EXTENSION_LANGUAGE_MAP,
  getFileExtension,
  MEDIA_EXTENSIONS,
  SPREADSHEET_MIME_TYPES,
} from './file-types.ts'

/**
 * `unknown` is the one kind without a rule in `PREVIEW_RULES`; any other new kind needs a rule
 * there to be returned.
 */
export type PreviewKind =
  | 'image'
  | 'video'
  | 'audio'
  | 'pdf'
  | 'docx'
  | 'xlsx'
  | 'html'
  | 'markdown'
  | 'json'
  | 'csv'
  | 'xml'
  | 'code'
  | 'text'
  | 'unknown'

/**
 * One matching criterion is enough, and an absent one matches nothing.
 */
type PreviewRule = Readonly<{
  kind: PreviewKind
  mimePrefix?: string
  mimeTypes?: readonly string[]
  /**
   * In lower case and without the dot, as `getFileExtension` returns them.
   */
  extensions: readonly string[]
}>

/**
 * Without this list the `text/` types would fall through to the `text` rule, and the
 * `application/` ones would fit no rule by type.
 */
const CODE_MIME_TYPES = [
  'text/javascript',
  'application/javascript',
  'text/typescript',
  'application/typescript',
  'text/x-python',
  'text/x-java',
  'text/x-c',
  'text/x-cpp',
  'text/x-csharp',
  'text/x-go',
  'text/x-rust',
  'text/x-ruby',
  'text/x-php',
  'text/css',
  'text/x-scss',
  'text/x-sass',
  'text/x-less',
  'text/x-yaml',
  'application/x-yaml',
  'text/x-toml',
  'application/toml',
]

/** The first rule that fits by type or by extension decides. */
const PREVIEW_RULES: readonly PreviewRule[] = [
  { kind: 'image', mimePrefix: 'image/', extensions: MEDIA_EXTENSIONS.image },
  { kind: 'video', mimePrefix: 'video/', extensions: MEDIA_EXTENSIONS.video },
  { kind: 'audio', mimePrefix: 'audio/', extensions: MEDIA_EXTENSIONS.audio },
  { kind: 'pdf', mimeTypes: ['application/pdf'], extensions: ['pdf'] },
  { kind: 'docx', mimeTypes: [DOCX_MIME_TYPE], extensions: ['docx'] },
  { kind: 'xlsx', mimeTypes: SPREADSHEET_MIME_TYPES, extensions: ['xlsx', 'xlsm'] },
  { kind: 'html', mimeTypes: ['text/html'], extensions: ['html', 'htm'] },
  { kind: 'markdown', mimeTypes: ['text/markdown', 'text/x-markdown'], extensions: ['md', 'markdown'] },
  { kind: 'json', mimeTypes: ['application/json'], extensions: ['json'] },
  { kind: 'csv', mimeTypes: ['text/csv'], extensions: ['csv', 'tsv'] },
  { kind: 'xml', mimeTypes: ['application/xml'], extensions: ['xml'] },
  { kind: 'code', mimeTypes: CODE_MIME_TYPES, extensions: [...EXTENSION_LANGUAGE_MAP.keys()] },
  { kind: 'text', mimePrefix: 'text/', extensions: ['txt', 'log', 'conf', 'cfg', 'ini'] },
]

/**
 * The order of the rules settles overlaps: `notes.md` fits `markdown` and also `code`, whose
 * extensions include `md`, and the earlier rule wins.
 */
export const getPreviewFileType = (
  file: Readonly<{ name: string; mimeType?: string | null }>,
): PreviewKind => {
  // A name without a dot gives the empty text, which is in no list, so the type alone decides.
  const extension = getFileExtension(file.name)
  // Compared as written: `TEXT/HTML` for a file named `page` ends as `unknown`.
  const mimeType = file.mimeType ?? ''
  const fits = ({ mimePrefix, mimeTypes, extensions }: PreviewRule) =>
    extensions.includes(extension) ||
    mimeTypes?.includes(mimeType) ||
    (mimePrefix && mimeType.startsWith(mimePrefix))
  return PREVIEW_RULES.find(fits)?.kind ?? 'unknown'
}
