// The user's signatures. Every write returns all of them, so that the caller can replace its copy.

import {
  filledText,
  finiteNumber,
  firstOf,
  recordOf,
  type WireRecord,
  wireList,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  NewSignature,
  ProviderSignature,
  ProviderSignatures,
  Signature,
  SignatureAccountDefaults,
  SignaturePatch,
  SignaturesPayload,
} from '#shared/types/signature.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { toStringList } from '../wire/recipients.ts'

const PATH = '/api/vu-zodar/settings/signatures'

/**
 * Encoding keeps an id with a slash or question mark within one path segment.
 */
const pathOf = (id: string): string => `${PATH}/${encodeURIComponent(id)}`

export const signatures = ({ transport }: MailApi) => {
  // Common path for all requests on our own signatures: send, unwrap the envelope, parse the full
  // list. An error in the envelope throws before anything is parsed.
  const request = async (
    verb: 'get' | 'post' | 'put' | 'delete',
    action: string,
    path: string,
    body?: WireRecord,
  ) => parseSignaturePayload(unwrapAnswer(await transport[verb](action, path, body), action))

  // Does not go through `request`, because provider entries have no id and `parseSignature` would
  // drop every one of them.
  const _syncProviderSignatures = async (
    path: string,
    accountId: string,
    action: string,
  ): Promise<ProviderSignatures> => {
    const answer = unwrapAnswer(await transport.post(action, path, { account_id: accountId }), action)
    // Null becomes an empty array, which `flatMap` removes; usable entries keep their order.
    const found = wireList(answer.signatures).flatMap(entry => parseRawProviderSignature(entry) ?? [])
    // A count from the server wins, even 0 or one that differs from the entries kept here. Only
    // without a usable number are the kept entries counted.
    return { signatures: found, count: finiteNumber(answer.count) ?? found.length }
  }

  return {
    listSignatures: () => request('get', 'listSignatures', PATH),

    // A null source is turned into undefined so that the field is left out of the JSON body.
    createSignature: ({ name, content, isDefault, source, appliedAccounts }: NewSignature) =>
      request('post', 'createSignature', PATH, {
        name,
        content,
        is_default: isDefault,
        source: source ?? undefined,
        applied_accounts: appliedAccounts,
      }),

    // Fields missing from the patch become undefined and are not sent, so they keep their stored
    // values. Empty text or an empty list is sent and does replace them.
    updateSignature: (id: string, patch: SignaturePatch) =>
      request('put', 'updateSignature', pathOf(id), {
        name: patch.name,
        content: patch.content,
        is_default: patch.isDefault,
        is_default_for: patch.isDefaultFor,
        applied_accounts: patch.appliedAccounts,
      }),

    deleteSignature: (id: string) => request('delete', 'deleteSignature', pathOf(id)),

    // Passes the map on unchanged. Null for an address drops its own choice, while `none` is
    // stored and means no signature.
    setSignatureAccountDefaults: (defaults: SignatureAccountDefaults) =>
      request('put', 'setSignatureAccountDefaults', `${PATH}/account-defaults`, {
        account_defaults: defaults,
      }),

    /** These two only read the signatures stored at the provider; the caller creates our own from them. */
    syncGmailSignatures: (accountId: string) =>
      _syncProviderSignatures(`${PATH}/sync-gmail`, accountId, 'syncGmailSignatures'),
    syncOutlookSignatures: (accountId: string) =>
      _syncProviderSignatures(`${PATH}/sync-outlook`, accountId, 'syncOutlookSignatures'),
  }
}

/**
 * Accepts snake-case and camel-case names. Unusable entries are dropped one by one, so a single
 * bad signature does not cost the user the whole list.
 */
const parseSignaturePayload = (answer: WireRecord): SignaturesPayload => {
  const defaults = recordOf(firstOf(answer, 'default_signature_per_account', 'defaultSignaturePerAccount'))
  return {
    signatures: wireList(answer.signatures).flatMap(entry => parseSignature(entry) ?? []),
    defaultSignatureId: filledText(firstOf(answer, 'default_signature_id', 'defaultSignatureId')) ?? null,
    defaultSignaturePerAccount: Object.fromEntries(
      Object.entries(defaults).flatMap(([address, id]) => (filledText(id) ? [[address, wireText(id)]] : [])),
    ),
  }
}

const parseSignature = (value: unknown): Signature | null => {
  const entry = recordOf(value)
  const id = filledText(entry.id)
  // Without an id a signature could be neither updated nor deleted, so it is left out.
  if (!id) return null
  return {
    id,
    name: wireText(entry.name),
    content: wireText(entry.content),
    isDefault: firstOf(entry, 'is_default', 'isDefault') === true,
    source: wordOf(['gmail', 'outlook'], entry.source) ?? null,
    appliedAccounts: toStringList(firstOf(entry, 'applied_accounts', 'appliedAccounts')) ?? [],
    isDefaultFor: toStringList(firstOf(entry, 'is_default_for', 'isDefaultFor')) ?? [],
    createdAt: wireText(firstOf(entry, 'created_at', 'createdAt')),
    updatedAt: wireText(firstOf(entry, 'updated_at', 'updatedAt')),
  }
}

/**
 * Name or content alone is enough, since providers may leave one of them empty. An entry with only
 * an email address holds nothing to create a signature from and gives null.
 */
const parseRawProviderSignature = (value: unknown): ProviderSignature | null => {
  const entry = recordOf(value)
  const name = wireText(entry.name)
  const content = wireText(entry.content)
  if (!name && !content) return null
  return {
    name,
    content,
    email: wireText(entry.email),
    isPrimary: firstOf(entry, 'is_primary', 'isPrimary') === true,
  }
}
