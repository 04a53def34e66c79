// Further addresses of the sample user, and the login of their IMAP mailbox.

/** The second sender address of the Gmail mailbox. */
export const SAMPLE_ALIAS = { name: 'Ellison Studio', address: 'studio@mailmoor.example' } as const

/**
 * A group of the Outlook mailbox. Its posts are in a folder of their own, which the folder tree does not
 * show.
 */
export const SAMPLE_GROUP = {
  id: '3c9a7e14-52d8-4f06-b1a3-8e60d47f92c5',
  name: 'Project Office',
  address: 'project-office@ellison-partner.example',
} as const

/** The office's shared mailbox, which the user reaches through their own Outlook mailbox. */
export const SAMPLE_SHARED_MAILBOX = {
  name: 'Ellison & Partner',
  address: 'hello@ellison-partner.example',
} as const

/**
 * The login of the IMAP mailbox. It has no real server: the password is only needed to connect the mailbox
 * again after it was removed.
 */
export const SAMPLE_IMAP_LOGIN = {
  /** Any provider could host this domain. This one also has calendars. */
  profile: 'icloud',
  address: 'mara@ellison-home.example',
  username: 'mara@ellison-home.example',
  password: 'sample',
  imap: { host: 'imap.ellison-home.example', port: 993, tls: 'implicit' },
  smtp: { host: 'smtp.ellison-home.example', port: 587, tls: 'starttls' },
} as const

/**
 * Returns the address of a new mailbox that the consent page offers, when the user has `count` at this
 * provider already.
 */
export const furtherAddressOf = (provider: 'gmail' | 'outlook', count: number): string =>
  `mara${count > 1 ? count : ''}@${provider === 'gmail' ? 'ellison-prints.example' : 'harbour-trust.example'}`

/** Details that some refusals to connect a mailbox contain besides their code. */
export const SAMPLE_BIND_REFUSALS: Readonly<Record<string, object>> = {
  mailbox_sovereign_cloud_mismatch: { sovereign_cloud: 'china' },
  mailbox_hosted_elsewhere: { mail_provider: 'google' },
  mailbox_domain_not_allowed: { allowed_domains: ['mailmoor.example', 'ellison-partner.example'] },
}
