export type SignatureSource = 'gmail' | 'outlook'

export type Signature = Readonly<{
  id: string
  name: string
  /** HTML. */
  content: string
  /** Whether it is used for every account without a default of its own. */
  isDefault: boolean
  /** The provider from which the signature was imported. */
  source: SignatureSource | null
  /** Addresses of the accounts for which it is meant. Empty means all. */
  appliedAccounts: readonly string[]
  isDefaultFor: readonly string[]
  createdAt: string
  updatedAt: string
}>

export type SignaturesPayload = Readonly<{
  signatures: readonly Signature[]
  defaultSignatureId: string | null
  /**
   * Maps addresses to a signature's id, or to "none" for no signature. Without an entry the user's default
   * counts.
   */
  defaultSignaturePerAccount: Readonly<Record<string, string>>
}>

export type NewSignature = Pick<Signature, 'name' | 'content'> &
  Partial<Pick<Signature, 'isDefault' | 'source' | 'appliedAccounts'>>

export type SignaturePatch = Partial<
  Pick<Signature, 'name' | 'content' | 'isDefault' | 'isDefaultFor' | 'appliedAccounts'>
>

/** Maps addresses to a signature's id, to "none" for no signature, or to null for the user's default. */
export type SignatureAccountDefaults = Readonly<Record<string, string | null>>

/** A signature as Gmail or Outlook stores it. */
export type ProviderSignature = Readonly<{ name: string; content: string; email: string; isPrimary: boolean }>

export type ProviderSignatures = Readonly<{ signatures: readonly ProviderSignature[]; count: number }>
