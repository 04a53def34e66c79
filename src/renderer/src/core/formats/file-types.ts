// What the name and the MIME type of a file say about its content.

/** Returns the extension in lower case and without the dot, or an empty text for a name without one. */
export const getFileExtension = (name: string | null | undefined): string =>
  /\.([^.]*)$/.exec(name ?? '')?.[1]?.toLowerCase() ?? ''

export const MEDIA_EXTENSIONS = {
  image: [
    'apng',
    'avif',
    'bmp',
    'gif',
    'heic',
    'heif',
    'ico',
    'jpeg',
    'jpg',
    'png',
    'svg',
    'tif',
    'tiff',
    'webp',
  ],
  video: ['avi', 'm4v', 'mkv', 'mov', 'mp4', 'ogv', 'webm'],
  audio: ['aac', 'flac', 'm4a', 'mp3', 'oga', 'ogg', 'opus', 'wav'],
} as const

export const DOCX_MIME_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'

export const SPREADSHEET_MIME_TYPES: readonly string[] = [
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  'application/vnd.ms-excel.sheet.macroEnabled.12',
  'application/vnd.ms-excel.sheet.macroenabled.12',
]

/** Builds a lookup table from values that each have several keys. */
export const indexByKey = <Value extends string>(
  groups: readonly (readonly [Value, readonly string[]])[],
): ReadonlyMap<string, Value> =>
  new Map(groups.flatMap(([value, keys]) => keys.map(key => [key, value] as const)))

/** Maps a file extension to the language of its syntax highlighting. */
export const EXTENSION_LANGUAGE_MAP = indexByKey(
  Object.entries({
    bash: ['sh', 'bash', 'zsh'],
    c: ['c', 'h'],
    cpp: ['cpp', 'cc', 'cxx', 'hpp'],
    csharp: ['cs'],
    css: ['css'],
    diff: ['diff', 'patch'],
    go: ['go'],
    graphql: ['graphql'],
    ini: ['toml'],
    java: ['java'],
    javascript: ['js', 'mjs', 'cjs', 'jsx'],
    json: ['json'],
    kotlin: ['kt', 'kts'],
    less: ['less'],
    lua: ['lua'],
    markdown: ['md', 'markdown'],
    perl: ['pl'],
    php: ['php'],
    python: ['py'],
    r: ['r'],
    ruby: ['rb'],
    rust: ['rs'],
    scss: ['scss', 'sass'],
    sql: ['sql'],
    swift: ['swift'],
    typescript: ['ts', 'mts', 'cts', 'tsx'],
    xml: ['xml', 'html', 'htm', 'vue'],
    yaml: ['yaml', 'yml'],
  }),
)
