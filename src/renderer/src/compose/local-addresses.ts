// Addresses of pictures and files that mean something only on this device. They name the mailbox that these were copied from.

import { parseCanonicalTemplate } from '#renderer/core/html/canonical-parse.ts'

const LOCAL_ADDRESS = /^\s*(?:blob|vedovud-attachment):/i

/** For a body that leaves. A saved draft keeps them: its pictures are read again when it is opened. */
export const dropLocalAddresses = (html: string): string => {
  if (!/(?:blob|vedovud-attachment):/i.test(html)) return html
  const template = parseCanonicalTemplate(html, document)
  for (const element of template.content.querySelectorAll('[src], [href]'))
    for (const name of ['src', 'href'])
      if (LOCAL_ADDRESS.test(element.getAttribute(name) ?? '')) element.removeAttribute(name)
  return template.innerHTML
}
