/*
 * Answers both icon addresses with a drawn SVG tile. Letter and colour depend on the path alone,
 * so an icon looks the same on every request and can be cached for a day.
 */
import { escapeHtml } from '#shared/mail/plain-html.ts'
import type { Answer } from '../answers.ts'
import { route } from '../router.ts'

/** Draws a tile with the first letter in place of a logo, because the logos belong to others. */
const iconTile = (path: string): Answer => {
  const [letter = ''] = path.slice(path.lastIndexOf('/') + 1).toUpperCase()
  // Spreads paths over the colour circle: `ab` gives (97 + 98) * 47 = 9165, and 9165 % 360 = 165.
  const hue = ([...path].reduce((sum, character) => sum + character.charCodeAt(0), 0) * 47) % 360
  return {
    status: 200,
    headers: { 'content-type': 'image/svg+xml', 'cache-control': 'max-age=86400' },
    body: `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40" width="40" height="40"><rect width="40" height="40" rx="8" fill="hsl(${hue} 45% 42%)"/><text x="20" y="27" fill="#fff" font-family="sans-serif" font-size="20" text-anchor="middle">${escapeHtml(letter)}</text></svg>`,
  }
}

export default [
  route('GET /icons/{...path}', ({ parameters: { path } }) => iconTile(path)),
  route('GET /user-upload-image/manual/icons/{...path}', ({ parameters: { path } }) => iconTile(path)),
]
