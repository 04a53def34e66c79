// Reads the persona's Markdown when the server has sent no sections. The texts can be very long, so each pattern reads
// a line only once, whatever it contains.

import type { BrainProfile, BrainProfileMeta, BrainProfileSection, BrainRow } from './brain-profile.ts'

type RowsSection = Extract<BrainProfileSection, { kind: 'rows' }>

const FENCE = /^---\s*$/
const KEY_LINE = /^(\w+):\s*(.*)$/s
const OWNER_AFTER_DASH = /[—-](.+)$/s
const ORDINAL = /^(\d+)\.\s/
/** Finds a label as in "Time: 10:30", but none in "10:30" or "https://…". */
const LABEL = /^([^:]{1,80}):\s/
const MAX_ID_LENGTH = 60

const EMPTY_META: BrainProfileMeta = { ownerName: '', emailsAnalyzed: 0, factsLearned: 0, updatedAt: null }

/** Reads the persona. Skips whatever it does not know, and never fails. */
export const parsePersonaMarkdown = (bodyMd?: string | null): BrainProfile => {
  if (!bodyMd?.trim()) return { meta: EMPTY_META, sections: [] }
  const lines = bodyMd.replaceAll('\r\n', '\n').split('\n')
  const { meta, body } = readFrontMatter(lines)
  const { ownerName, sections } = readBody(body)
  const factsLearned = sections.reduce((sum, { rows }) => sum + rows.length, 0)
  return { meta: { ...meta, ownerName, factsLearned }, sections }
}

const readFrontMatter = (
  lines: readonly string[],
): Readonly<{ meta: BrainProfileMeta; body: readonly string[] }> => {
  if (!FENCE.test(lines[0] ?? '')) return { meta: EMPTY_META, body: lines }
  const end = lines.findIndex((line, index) => index > 0 && FENCE.test(line))
  let { emailsAnalyzed, updatedAt } = EMPTY_META
  let isInFields = false
  for (const line of lines.slice(1, end === -1 ? undefined : end)) {
    const isIndented = /^\s/.test(line)
    isInFields &&= isIndented
    const [, key, value = ''] = KEY_LINE.exec(line.trimStart()) ?? []
    if (key === 'fields' && value === '') isInFields = true
    else if (isInFields) {
      const count = key === 'derived_from_thread_count' ? Number(value) : Number.NaN
      if (Number.isFinite(count)) emailsAnalyzed = count
    } else if (key === 'updated_at' || key === 'derived_at') updatedAt = value || updatedAt
  }
  return { meta: { ...EMPTY_META, emailsAnalyzed, updatedAt }, body: end === -1 ? [] : lines.slice(end + 1) }
}

const readBody = (
  lines: readonly string[],
): Readonly<{ ownerName: string; sections: readonly RowsSection[] }> => {
  const claimId = createIdClaims()
  const sections: (RowsSection & { rows: BrainRow[] })[] = []
  let ownerName = ''
  for (const untrimmed of lines) {
    const line = untrimmed.trim()
    const section = sections.at(-1)
    if (/^#\s/.test(line)) {
      const title = line.slice(1).trim()
      ownerName = OWNER_AFTER_DASH.exec(title)?.[1]?.trim() || ownerName || title
    } else if (/^##\s/.test(line)) {
      const title = line.slice(2).trim()
      sections.push({ id: claimId(title), title, kind: 'rows', rows: [] })
    } else if (section) {
      const row = readRow(line, `${section.id}:${section.rows.length}`)
      if (row) section.rows.push(row)
    }
  }
  return {
    ownerName,
    sections: sections.filter(({ rows }) => rows.length > 0),
  }
}

const readRow = (line: string, id: string): BrainRow | undefined => {
  if (/^-\s/.test(line)) return { id, ...readPair(line.slice(1).trim()) }
  const numbered = ORDINAL.exec(line)
  if (!numbered) return
  const [marker, digits] = numbered
  return { id, ordinal: Number(digits), ...readPair(line.slice(marker.length).trim()) }
}

const readPair = (text: string): Pick<BrainRow, 'label' | 'value'> => {
  const label = LABEL.exec(text)?.[1]
  return label === undefined
    ? { value: text }
    : { label: label.trim(), value: text.slice(label.length + 1).trim() }
}

/** Creates ids that are unique in the document, also beside sections that turn out to be empty. */
const createIdClaims = () => {
  /** How often each id was wanted, so that thousands of equal titles do not try all numbers again. */
  const claims = new Map<string, number>()
  return (title: string): string => {
    const words = title.toLowerCase().match(/[a-z0-9]+/g) ?? ['section']
    const plain = words.join('-').slice(0, MAX_ID_LENGTH)
    let copy = claims.get(plain) ?? 0
    let id: string
    do {
      copy += 1
      id = copy === 1 ? plain : `${plain}-${copy}`
    } while (copy > 1 && claims.has(id))
    claims.set(plain, copy)
    claims.set(id, claims.get(id) ?? 1)
    return id
  }
}
