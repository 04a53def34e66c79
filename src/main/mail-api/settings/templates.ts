// The user's mail templates. Every write returns all of them, except for marking one as used.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { MAIL_TEMPLATE_DEFAULT_LIMIT } from '#shared/mail/limits.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  firstOf,
  recordOf,
  type WireRecord,
  wireList,
  wireNumber,
  wireText,
} from '#shared/read-fields.ts'
import type { MailTemplate, MailTemplateContent, MailTemplatesPayload } from '#shared/types/mail-template.ts'
import type { MailApi } from '../mail-api.ts'
import { _unwrap, type FinishedRequest, httpStatusError } from '../transport/envelope.ts'

/**
 * Every field is optional here; creating a template adds the demand for a name.
 */
type TemplatePatch = Partial<MailTemplateContent>

const PATH = '/api/vu-zodar/settings/mail-templates'

const pathOf = (id: string): string => `${PATH}/${encodeURIComponent(id)}`

export const templates = ({ transport }: MailApi) => {
  // Used wherever the answer holds the full list. The envelope and status are checked first, so a
  // failed request never reaches the parser and cannot look like an empty list.
  const request = async (
    verb: 'get' | 'post' | 'put' | 'delete',
    action: string,
    path: string,
    body?: WireRecord,
  ) => parseMailTemplatesPayload(_unwrapTemplates(await transport[verb](action, path, body), action))

  return {
    listMailTemplates: () => request('get', 'listMailTemplates', PATH),

    // Subject and body default to empty text, so a new template is sent with all three fields.
    createMailTemplate: ({ name, subject = '', bodyHtml = '' }: TemplatePatch & Readonly<{ name: string }>) =>
      request('post', 'createMailTemplate', PATH, { name, subject, body_html: bodyHtml }),

    // No defaults here, on purpose of a partial change: an omitted field is undefined and stays
    // out of the JSON, whereas a default of `''` would erase the stored text.
    updateMailTemplate: (id: string, { name, subject, bodyHtml }: TemplatePatch) =>
      request('put', 'updateMailTemplate', pathOf(id), { name, subject, body_html: bodyHtml }),

    deleteMailTemplate: (id: string) => request('delete', 'deleteMailTemplate', pathOf(id)),

    async markMailTemplateUsed(id: string): Promise<void> {
      const action = 'markMailTemplateUsed'
      // The answer holds no list to return, but unwrapping it still turns a refusal, such as an
      // unknown id, into an error.
      _unwrapTemplates(await transport.post(action, `${pathOf(id)}/use`, {}), action)
    },
  }
}

/** A server without templates answers without an envelope, and callers recognise it by the HTTP status. */
const _unwrapTemplates = (client: FinishedRequest, action: string): WireRecord => {
  // Comes first because an HTML error page has no envelope to read; from 500 up the status says
  // more than a complaint about the format.
  if (client.status >= 500 && !isRecord(client.data)) throw httpStatusError(client.status, action)
  const envelope = _unwrap(client.data, action)
  // Checked after unwrapping, so that a refusal with its own message and code wins over the bare
  // status. What remains is a plain object with a failed status: `{}` with 404 gives `HTTP_404`.
  if (!client.ok) throw httpStatusError(client.status, action)
  return envelope
}

const parseMailTemplatesPayload = (answer: WireRecord): MailTemplatesPayload => {
  // Only a positive limit is used. Zero or less would suggest that no template may be created, so
  // the default takes its place.
  const limit = wireNumber(answer.limit)
  return {
    templates: wireList(answer.templates).flatMap(entry => parseMailTemplate(entry) ?? []),
    limit: limit > 0 ? limit : MAIL_TEMPLATE_DEFAULT_LIMIT,
  }
}

/**
 * Only the id is required. A missing last use stays null, meaning never used, while missing
 * creation and update times become empty text.
 */
const parseMailTemplate = (value: unknown): MailTemplate | null => {
  const entry = recordOf(value)
  const id = filledText(entry.id)
  if (!id) return null
  return {
    id,
    name: wireText(entry.name),
    subject: wireText(entry.subject),
    bodyHtml: wireText(firstOf(entry, 'body_html', 'bodyHtml')),
    useCount: wireNumber(firstOf(entry, 'use_count', 'useCount')),
    lastUsedAt: wireTime(firstOf(entry, 'last_used_at', 'lastUsedAt')) ?? null,
    createdAt: wireTime(firstOf(entry, 'created_at', 'createdAt')) ?? '',
    updatedAt: wireTime(firstOf(entry, 'updated_at', 'updatedAt')) ?? '',
  }
}
