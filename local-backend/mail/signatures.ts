// The signatures of a user and the defaults for each account. All are stored as one value, so that a default
// never names a deleted signature.

import { randomUUID } from 'node:crypto'
import { Refusal } from '../answers.ts'
import { SAMPLE_SIGNATURES } from '../sample/saved-texts.ts'
import { keptValue } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'

type Content = Readonly<{
  name: string
  content: string
  source?: string
  applied_accounts?: readonly string[]
}>
/**
 * A field that is left out keeps the stored defaults as they are, while `false` or an empty list
 * takes them away from the signature.
 */
type Defaults = Readonly<{ is_default?: boolean; is_default_for?: readonly string[] }>
type Signature = Content & Readonly<{ id: string; created_at: string; updated_at: string }>

type Signatures = Readonly<{
  list: readonly Signature[]
  defaultId: string | null
  /** The default signature of each address: a signature's id, or `NO_SIGNATURE`. */
  accountDefaults: Readonly<Record<string, string>>
}>

/**
 * Stored like an id, so an address that was set to no signature differs from an address without an
 * entry.
 */
const NO_SIGNATURE = 'none'

const keptSignatures = keptValue<Signatures>('signatures', { list: [], defaultId: null, accountDefaults: {} })

export const signatures = (store: UserStore) => {
  const kept = store.of(keptSignatures)

  // Throws before its callers store anything, so a refused request leaves the kept value
  // unchanged.
  const requireSignature = (id: string): Signature => {
    const signature = kept.get().list.find(candidate => candidate.id === id)
    if (!signature) throw new Refusal(404, 'signature_not_found', 'There is no such signature')
    return signature
  }

  // `is_default` is split off because a signature does not store it. `payload` works it out from
  // `defaultId`.
  const add = ({ is_default, ...content }: Content & Pick<Defaults, 'is_default'>): void => {
    const now = new Date().toISOString()
    const signature = { ...content, id: randomUUID(), created_at: now, updated_at: now }
    const before = kept.get()
    kept.set(withDefaults({ ...before, list: [...before.list, signature] }, signature.id, { is_default }))
  }

  // The first sample becomes the default. The others pass `false`, which clears a default only if
  // it names their own new id, so the first one keeps it.
  if (store.sample)
    for (const [index, content] of SAMPLE_SIGNATURES.entries()) add({ ...content, is_default: index === 0 })

  return {
    add,

    change(id: string, { is_default, is_default_for, ...content }: Partial<Content> & Defaults): void {
      const changed = { ...requireSignature(id), ...content, updated_at: new Date().toISOString() }
      const before = kept.get()
      const list = before.list.map(signature => (signature.id === id ? changed : signature))
      kept.set(withDefaults({ ...before, list }, id, { is_default, is_default_for }))
    },

    // With `false` and an empty list, `withDefaults` drops each default that names this id. The
    // addresses concerned are then left without an entry, not with `NO_SIGNATURE`.
    delete(id: string): void {
      requireSignature(id)
      const before = kept.get()
      const list = before.list.filter(signature => signature.id !== id)
      kept.set(withDefaults({ ...before, list }, id, { is_default: false, is_default_for: [] }))
    },

    /** Changes the defaults of the named addresses. Null removes the default of an address. */
    changeAccountDefaults(changes: Readonly<Record<string, string | null>>): void {
      const before = kept.get()
      // The changes go into a copy that is stored after the loop. If one id is unknown, none of
      // the changes is kept.
      const defaults = new Map(Object.entries(before.accountDefaults))
      for (const [address, id] of Object.entries(changes)) {
        if (id === null) defaults.delete(address)
        else defaults.set(address, id === NO_SIGNATURE ? id : requireSignature(id).id)
      }
      kept.set({ ...before, accountDefaults: Object.fromEntries(defaults) })
    },

    /** Returns the signatures and defaults in the form that every answer contains. */
    payload() {
      const { list, defaultId, accountDefaults } = kept.get()
      return {
        signatures: list.map(signature => ({
          ...signature,
          is_default: signature.id === defaultId,
          is_default_for: Object.keys(accountDefaults).filter(
            address => accountDefaults[address] === signature.id,
          ),
        })),
        default_signature_id: defaultId,
        default_signature_per_account: accountDefaults,
      }
    },
  }
}

const withDefaults = (
  before: Signatures,
  id: string,
  { is_default, is_default_for }: Defaults,
): Signatures => {
  // Only an explicit `false` counts, and only from the present default, so changing another
  // signature cannot clear it.
  const losesDefault = is_default === false && before.defaultId === id
  // A given `is_default_for` is the full list for this signature, so its old entries go first.
  // With a: s1, b: s1, c: s2 and the list b, c for s1, only c: s2 stays here. The new entries
  // follow and the later one wins, which gives b: s1, c: s1.
  const staying = Object.entries(before.accountDefaults).filter(
    ([, chosen]) => !is_default_for || chosen !== id,
  )
  return {
    ...before,
    ...(is_default && { defaultId: id }),
    ...(losesDefault && { defaultId: null }),
    accountDefaults: Object.fromEntries([
      ...staying,
      ...(is_default_for ?? []).map(address => [address, id]),
    ]),
  }
}
