// Builds the message on which a rule is tried: the open one, as far as the user has not changed it here, or one that
// they make up.

import {
  type SendCheckAttachment,
  type SendCheckDraft,
  type SendCheckInput,
  shortenSendCheckLists,
} from '#shared/send-check/draft.ts'

/** Subject, body and sender are texts. All others hold one entry a line. */
export type PreviewTexts = Readonly<
  Record<'subject' | 'body' | 'from' | 'to' | 'cc' | 'bcc' | 'attachments', string>
>

export const EMPTY_PREVIEW: PreviewTexts = {
  subject: '',
  body: '',
  from: '',
  to: '',
  cc: '',
  bcc: '',
  attachments: '',
}

export const textsOf = ({ subject, body, from, to, cc, bcc, attachments }: SendCheckInput): PreviewTexts => ({
  subject,
  body,
  from,
  to: to.join('\n'),
  cc: cc.join('\n'),
  bcc: bcc.join('\n'),
  attachments: attachments.map(({ filename }) => filename).join('\n'),
})

export const buildPreviewDraft = (
  texts: PreviewTexts,
  open: SendCheckInput | null,
  surroundings: Pick<SendCheckDraft, 'locale' | 'now' | 'timeZone'>,
): SendCheckDraft => {
  const hasOwnFiles = open !== null && textsOf(open).attachments === texts.attachments
  return shortenSendCheckLists({
    locale: surroundings.locale,
    now: open?.now ?? surroundings.now,
    timeZone: open?.timeZone ?? surroundings.timeZone,
    mode: open?.mode ?? 'new',
    from: texts.from,
    selfAddresses: open?.selfAddresses ?? [],
    to: linesOf(texts.to),
    cc: linesOf(texts.cc),
    bcc: linesOf(texts.bcc),
    subject: texts.subject,
    body: texts.body,
    quotedBody: open?.quotedBody ?? '',
    signature: open?.signature ?? '',
    original: open?.original ?? null,
    attachments: hasOwnFiles ? open.attachments : linesOf(texts.attachments).map(describeFile),
    // The facts belong to the body and the files that the message had.
    ...(hasOwnFiles && open.body === texts.body && { bodyFacts: open.bodyFacts }),
    ...(open?.threadUpdate && { threadUpdate: open.threadUpdate }),
  })
}

const linesOf = (text: string): readonly string[] =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)

const describeFile = (filename: string): SendCheckAttachment => ({
  filename,
  mimeType: 'application/octet-stream',
  size: 0,
  inline: false,
  status: 'ready',
})
