export type SignatureSource = 'gmail' | 'outlook'

export type Signature = Readonly<{
  id: string
  name: string
  /** HTML. */
  content: string
  /** For every mailbox that has no default of its own. */
  isDefault: boolean
  /** The provider from which it was imported. */
  source: SignatureSource | null
  /** Addresses of the mailboxes that it is meant for; empty means all. */
  appliedAccounts: readonly string[]
  isDefaultFor: readonly string[]
  createdAt: string
  updatedAt: string
}>

export type SignaturesPayload = Readonly<{
  signatures: readonly Signature[]
  defaultSignatureId: string | null
  /** By address: a signature's id, or "none" for no signature at all. Without an entry the user's default holds. */
  defaultSignaturePerAccount: Readonly<Record<string, string>>
}>

export type NewSignature = Pick<Signature, 'name' | 'content'> &
  Partial<Pick<Signature, 'isDefault' | 'source' | 'appliedAccounts'>>

export type SignaturePatch = Partial<
  Pick<Signature, 'name' | 'content' | 'isDefault' | 'isDefaultFor' | 'appliedAccounts'>
>

/** By address: a signature's id, "none" for no signature, or null to follow the user's default again. */
export type SignatureAccountDefaults = Readonly<Record<string, string | null>>

/** A signature as Gmail or Outlook keeps it. */
export type ProviderSignature = Readonly<{ name: string; content: string; email: string; isPrimary: boolean }>

export type ProviderSignatures = Readonly<{ signatures: readonly ProviderSignature[]; count: number }>
