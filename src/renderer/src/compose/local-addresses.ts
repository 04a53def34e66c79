// Removes addresses of pictures and files that mean something only on this device. They would tell which account these
// were copied from, or open a file of the agent to anybody.

import { parseCanonicalTemplate } from '#renderer/core/html/canonical-parse.ts'

const LOCAL_ADDRESS = /(?:blob|vedovud-attachment|vedovud-agent-file):/i

/**
 * Call it only for a body that is sent. A saved draft keeps the addresses: its pictures are read again when it is
 * opened.
 */
export const dropLocalAddresses = (html: string): string => {
  if (!LOCAL_ADDRESS.test(html)) return html
  const template = parseCanonicalTemplate(html, document)
  for (const element of template.content.querySelectorAll('[src], [href]'))
    for (const name of ['src', 'href'])
      if (element.getAttribute(name)?.trim().search(LOCAL_ADDRESS) === 0) element.removeAttribute(name)
  return template.innerHTML
}
