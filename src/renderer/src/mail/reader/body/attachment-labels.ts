// The words with which mail clients introduce the attachments in a quoted header, in all languages, as the writer's
// need not be the reader's.

const LABELS = {
  ar: ['المرفقات', 'مرفقات'],
  de: ['Anlagen', 'Anlage', 'Anhänge', 'Anh&auml;nge', 'Anhang'],
  en: ['Attachments', 'Attachment', 'Attached'],
  es: ['Adjuntos', 'Adjunto'],
  fr: ['Pièces jointes', 'Pi&egrave;ces jointes', 'Pièce jointe'],
  he: ['קבצים מצורפים', 'קובץ מצורף'],
  hi: ['अटैचमेंट', 'अनुलग्नक', 'संलग्नक'],
  idAndMs: ['Lampiran'],
  it: ['Allegati', 'Allegato'],
  ja: ['添付ファイル', '添付'],
  ko: ['첨부 파일', '첨부파일', '첨부'],
  nl: ['Bijlagen', 'Bijlage'],
  pl: ['Załączniki', 'Załącznik'],
  pt: ['Anexos', 'Anexo'],
  ru: ['Вложения', 'Вложение'],
  th: ['ไฟล์แนบ', 'สิ่งที่แนบมา', 'เอกสารแนบ'],
  zh: ['附件', '附加檔案'],
}

/** Matches a label with its colon in raw HTML. French has a space before the colon. */
export const ATTACHMENT_LABEL = new RegExp(
  String.raw`(?<![a-z])(?:${Object.values(LABELS).flat().join('|')})(?:\s|&nbsp;){0,3}[:：]`,
  'gi',
)
