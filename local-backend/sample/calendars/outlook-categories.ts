/**
 * Lists the Outlook categories, each pairing a name with its colour and preset.
 */
export const OUTLOOK_CATEGORIES = [
  { name: 'Blue category', hex: '#0078d4', preset: 'preset7' },
  { name: 'Client', hex: '#107c10', preset: 'preset4' },
  { name: 'Site visit', hex: '#ca5010', preset: 'preset1' },
  { name: 'Tender', hex: '#881798', preset: 'preset8' },
] as const
