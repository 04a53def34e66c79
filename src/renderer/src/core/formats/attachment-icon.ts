/*
 * Picks the icon for an attachment from its name and MIME type. The extension is asked first, then
 * the exact type, then the type's family such as `image/`, and a plain file icon is left for the
 * rest. The tables are built once when the module loads, so a lookup only reads them.
 */
import type { IconName } from '../icons.ts'
import {
  DOCX_MIME_TYPE,
  EXTENSION_LANGUAGE_MAP,
  getFileExtension,
  indexByKey,
  MEDIA_EXTENSIONS,
  SPREADSHEET_MIME_TYPES,
} from './file-types.ts'

const ATTACHMENT_ICON_DEFAULT: IconName = 'file'

const ATTACHMENT_ICON_BY_EXT = indexByKey<IconName>([
  ['fileCode', [...EXTENSION_LANGUAGE_MAP.keys()]],
  ['fileImage', MEDIA_EXTENSIONS.image],
  ['fileVideo', MEDIA_EXTENSIONS.video],
  ['fileAudio', MEDIA_EXTENSIONS.audio],
  // Stands after the code files, so that Markdown counts as text.
  ['fileText', ['pdf', 'doc', 'docx', 'odt', 'rtf', 'txt', 'log', 'md', 'markdown']],
  ['fileSheet', ['xls', 'xlsx', 'xlsm', 'ods', 'csv', 'tsv']],
  ['fileSlides', ['ppt', 'pptx', 'odp']],
  ['fileArchive', ['zip', 'rar', '7z', 'tar', 'gz', 'tgz', 'bz2', 'xz']],
  ['calendar', ['ics']],
  ['mail', ['eml', 'msg']],
])

/**
 * Reached only when the extension is in no group, for example for a name without one.
 */
const ATTACHMENT_ICON_BY_MIME_EXACT = indexByKey<IconName>([
  ['fileText', ['application/pdf', 'application/msword', DOCX_MIME_TYPE]],
  ['fileSheet', ['application/vnd.ms-excel', 'text/csv', ...SPREADSHEET_MIME_TYPES]],
  [
    'fileSlides',
    [
      'application/vnd.ms-powerpoint',
      'application/vnd.openxmlformats-officedocument.presentationml.presentation',
    ],
  ],
  ['fileArchive', ['application/zip', 'application/x-zip-compressed', 'application/gzip']],
  ['fileCode', ['application/json', 'application/xml', 'text/html']],
  ['calendar', ['text/calendar']],
  ['mail', ['message/rfc822']],
])

/**
 * Catches types that the exact table does not list. `text/csv` and `text/calendar` also start with
 * `text/`, so this table has to be asked after the exact one to leave them their own icons.
 */
const ATTACHMENT_ICON_BY_MIME_PREFIX: readonly (readonly [prefix: string, icon: IconName])[] = [
  ['image/', 'fileImage'],
  ['video/', 'fileVideo'],
  ['audio/', 'fileAudio'],
  ['text/', 'fileText'],
]

export const getAttachmentIconName = (
  name: string | null | undefined,
  mimeType?: string | null,
): IconName => {
  // MIME types are case-insensitive and the tables are in lower case. A missing type becomes an
  // empty text, which starts with none of the prefixes.
  const type = mimeType?.toLowerCase() ?? ''
  // A name with the extension `pdf` gets `fileText` even if its type says `application/zip`. With
  // an unlisted extension, `image/png` passes the exact table and ends at `fileImage`.
  return (
    ATTACHMENT_ICON_BY_EXT.get(getFileExtension(name)) ??
    ATTACHMENT_ICON_BY_MIME_EXACT.get(type) ??
    ATTACHMENT_ICON_BY_MIME_PREFIX.find(([prefix]) => type.startsWith(prefix))?.[1] ??
    ATTACHMENT_ICON_DEFAULT
  )
}
