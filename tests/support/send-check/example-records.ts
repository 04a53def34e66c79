/*
 * Provides valid records of the send check, which tests use as they are or copy with changes. The
 * records build on each other: the question goes into the custom rule, that into the settings, and
 * those into the catalog, so a change to one shows in the others.
 */
import { SEND_CHECK_CATEGORIES } from '#shared/send-check/constants.ts'
import type { SendCheckInput } from '#shared/send-check/draft.ts'
import type { SendCheckRuleSettings } from '#shared/send-check/rules.ts'

export const question = { instructions: 'Is it late?', criteria: { true: 'Yes, late.', false: 'In time.' } }

export const message: SendCheckInput = {
  locale: 'en-US',
  now: '2026-03-02T09:00:00.000Z',
  timeZone: 'Europe/Vienna',
  mode: 'new',
  from: 'mara@mail.example',
  selfAddresses: ['mara@mail.example'],
  to: ['tom@mail.example'],
  cc: [],
  bcc: [],
  subject: 'Larch',
  body: 'Hello Tom,\nthe drawing is attached.',
  quotedBody: '',
  signature: '',
  original: null,
  attachments: [],
  bodyFacts: {
    inlineImageCount: 0,
    invalidLinkCount: 0,
    missingInlineImageCount: 0,
    internalLinkHosts: [],
  },
  threadUpdate: null,
}

export const drawing = {
  filename: 'larch.pdf',
  mimeType: 'application/pdf',
  size: 9,
  inline: false,
  status: 'uploaded',
}

export const customRule = { id: 'late', title: 'Late', enabled: true, question }

export const settings: SendCheckRuleSettings = {
  revision: '0',
  overrides: { attachment: { enabled: false, question: null } },
  customRules: [customRule],
}

/**
 * Lists the custom rule first, then one row per category, all with the same question. The custom
 * row repeats the id and title of `customRule`, so the two must change together.
 */
export const catalog = {
  ...settings,
  rules: [
    { id: 'late', builtin: false, enabled: true, question, title: 'Late' },
    ...SEND_CHECK_CATEGORIES.map(id => ({
      id,
      builtin: true,
      enabled: true,
      question,
      defaultQuestion: question,
    })),
  ],
}
