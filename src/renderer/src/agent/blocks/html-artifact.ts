import { parseJson, recordOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import type { HtmlArtifact } from '../session/types.ts'

/** Reads the page that a tool says it has published. Returns null for any other result. */
export const parseHtmlArtifact = (content: string): HtmlArtifact | null => {
  // Results can be megabytes long, so only one that may name a page is parsed.
  if (!content.includes('html_url')) return null
  const result = recordOf(parseJson(content))
  const [htmlUrl, fileName, title] = [result.html_url, result.file_name, result.title].map(filledText)
  if (!htmlUrl || !fileName || !/^https?:\/\//.test(htmlUrl)) return null
  return { htmlUrl, fileName, ...(title && { title }) }
}
