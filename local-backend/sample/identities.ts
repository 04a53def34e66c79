// Under which further addresses the sample user is reached, and how they get into their IMAP mailbox.

/** Of the Gmail mailbox. */
export const SAMPLE_ALIAS = { name: 'Ellison Studio', address: 'studio@mailmoor.example' } as const

/** Of the Outlook mailbox. Its posts lie in a folder of their own, which is no part of the folder tree. */
export const SAMPLE_GROUP = {
  id: '3c9a7e14-52d8-4f06-b1a3-8e60d47f92c5',
  name: 'Project Office',
  address: 'project-office@ellison-partner.example',
} as const

/** A mailbox that the office shares. The user reaches it through their own Outlook mailbox. */
export const SAMPLE_SHARED_MAILBOX = {
  name: 'Ellison & Partner',
  address: 'hello@ellison-partner.example',
} as const

/** No server stands behind it: the password only brings the sample mailbox back after it was removed. */
export const SAMPLE_IMAP_LOGIN = {
  /** Mail for a domain of one's own can lie with any provider. This one has calendars too. */
  profile: 'icloud',
  address: 'mara@ellison-home.example',
  username: 'mara@ellison-home.example',
  password: 'sample',
  imap: { host: 'imap.ellison-home.example', port: 993, tls: 'implicit' },
  smtp: { host: 'smtp.ellison-home.example', port: 587, tls: 'starttls' },
} as const

/** Of a mailbox that the user connects when the provider has `count` of theirs already. */
export const furtherAddressOf = (provider: 'gmail' | 'outlook', count: number): string =>
  `mara${count > 1 ? count : ''}@${provider === 'gmail' ? 'ellison-prints.example' : 'harbour-trust.example'}`

/** What the refusals of a bind tell beside their code. */
export const SAMPLE_BIND_REFUSALS: Readonly<Record<string, object>> = {
  mailbox_sovereign_cloud_mismatch: { sovereign_cloud: 'china' },
  mailbox_hosted_elsewhere: { mail_provider: 'google' },
  mailbox_domain_not_allowed: { allowed_domains: ['mailmoor.example', 'ellison-partner.example'] },
}
