// The invitation as the page shows it beforehand: plain text only, whatever its HTML holds.

import type { ReferralOverview } from '#shared/types/referral.ts'

type EmailPreview = ReferralOverview['content']['email_preview']

export type PreviewBlock = Readonly<{ text: string; isCallToAction: boolean }>

export const previewBlocksOf = (preview: EmailPreview): readonly PreviewBlock[] => {
  const body = preview?.body_text || preview?.body_template || ''
  const callToAction = previewCtaLabelOf(preview?.body_html)
  return body.split('\n\n').map(text => ({
    text,
    isCallToAction: callToAction !== '' && text.trim() === callToAction,
  }))
}

/** What the first link says. A parsed document loads nothing and runs nothing. */
const previewCtaLabelOf = (html = ''): string =>
  html && (new DOMParser().parseFromString(html, 'text/html').querySelector('a')?.textContent.trim() ?? '')
