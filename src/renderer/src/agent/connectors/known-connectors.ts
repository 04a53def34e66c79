// Titles and descriptions of known connectors, for those that are connected but missing from the catalogue.

import { CONNECTOR_CATEGORY, LIGHT_CONNECTORS } from './connector-tables.ts'

/**
 * Has only properties that LightConnectorDef has too, so light definitions can go into
 * KNOWN_CONNECTOR_META without conversion.
 */
type KnownConnector = Readonly<{
  /**
   * Used by connectorCards in place of the name that the server gave to an installed tool.
   */
  title: string
  /** An address, or a path on the backend's web origin. */
  icon: string
  /**
   * The only description that an orphan card can have, because an installed tool brings none that
   * connectorCards would use.
   */
  description: string
  /**
   * Entries made from TEXTS set this property even if SHARED_REVOKE_PATHS has no path for them, so
   * undefined has to be allowed as a value.
   */
  revokePath?: string | undefined
}>

/**
 * Inserts the name unchanged, so gmail gives /icons/custom_tools/gmail_icon.svg. A name with a
 * space, such as linear mcp, gives a path with a space, which is encoded when resolveIcon joins it
 * to the web origin.
 */
const iconPath = (name: string): string => `/icons/custom_tools/${name}_icon.svg`

/**
 * Keys must be in lower case, because lookups lower the key of the tool first. A name also has to
 * stand in CATEGORY_NAMES: connectorCards drops an installed tool that is neither MCP nor in a
 * category before it looks for a text here. If a light connector had the same name, the text here
 * would win, since the map below adds these entries last.
 */
const TEXTS: Readonly<Record<string, readonly [title: string, description: string]>> = {
  gmail: ['Gmail', 'Read, write and sort the mail of your Gmail account.'],
  google_calendar: ['Google Calendar', 'Read and change the events of your calendars.'],
  google_contacts: ['Google Contacts', 'Look up the people you know.'],
  google_suite: ['Google Workspace', 'Work with the mail, calendars and files of your Google account.'],
  google_drive: ['Google Drive', 'Find and read the files of your drive.'],
  google_docs: ['Google Docs', 'Read and write documents.'],
  google_sheets: ['Google Sheets', 'Read and fill in spreadsheets.'],
  google_slides: ['Google Slides', 'Read and build presentations.'],
  outlook_email: ['Outlook Mail', 'Read, write and sort the mail of your Outlook account.'],
  outlook_calendar: ['Outlook Calendar', 'Read and change the events of your calendars.'],
  outlook_contacts: ['Outlook Contacts', 'Look up the people you know.'],
  microsoft_365: ['Microsoft 365', 'Work with the mail, calendars and files of your Microsoft account.'],
  microsoft_teams: ['Microsoft Teams', 'Read chats and channels, and write messages.'],
  microsoft_onedrive: ['OneDrive', 'Find and read the files of your drive.'],
  microsoft_sharepoint: ['SharePoint', 'Find and read the documents of your sites.'],
  slack: ['Slack', 'Read channels and write messages.'],
  zoom: ['Zoom', 'Plan meetings, and read what was recorded.'],
  line: ['LINE', 'Read and write messages.'],
  notion: ['Notion', 'Search, read and write pages and databases.'],
  box: ['Box', 'Find and read your files.'],
  confluence: ['Confluence', 'Search, read and write pages.'],
  figma: ['Figma', 'Look at drawings, and read their comments.'],
  canva: ['Canva', 'Find and create designs.'],
  salesforce: ['Salesforce', 'Look up and update accounts, contacts and opportunities.'],
  hubspot: ['HubSpot', 'Look up and update contacts, companies and deals.'],
  pipedrive: ['Pipedrive', 'Look up and update deals and contacts.'],
  affinity: ['Affinity', 'Look up people, organizations and lists.'],
  mailchimp: ['Mailchimp', 'Read audiences and campaigns.'],
  github: ['GitHub', 'Read repositories, and work on issues and pull requests.'],
  jira: ['Jira', 'Find, create and move the issues of your projects.'],
  snowflake: ['Snowflake', 'Query your data.'],
  similarweb: ['Similarweb', 'Look up the traffic of websites.'],
  amplitude: ['Amplitude', 'Query charts and events of your products.'],
  'monday.com': ['monday.com', 'Read and update boards and items.'],
  clickup: ['ClickUp', 'Read and update tasks and lists.'],
  intercom: ['Intercom', 'Read conversations with customers.'],
  x: ['X', 'Read and write posts.'],
  zapier: ['Zapier', 'Start your automations.'],
  merge_dev: ['Merge', 'Read the records of the services behind it.'],
  unified_to: ['Unified.to', 'Read the records of the services behind it.'],
  supabase_mcp: ['Supabase', 'Query the databases of your projects.'],
  daloopa_mcp: ['Daloopa', 'Look up the figures of companies.'],
  'dropbox mcp': ['Dropbox', 'Search and read your files.'],
  'linear mcp': ['Linear', 'Find, create and update issues.'],
  'deep wiki mcp': ['DeepWiki', 'Ask about the documentation of public repositories.'],
  'chart server mcp': ['Charts', 'Draw charts of your data.'],
  'airtable mcp': ['Airtable', 'Query and update bases.'],
  'hacker news mcp': ['Hacker News', 'Read stories and comments.'],
  'asana mcp': ['Asana', 'Find, create and update tasks.'],
  'stripe mcp': ['Stripe', 'Look up customers, payments and products.'],
  'paypal mcp': ['PayPal', 'Look up invoices, orders and payments.'],
  'reddit mcp': ['Reddit', 'Read posts and comments.'],
}

/** These two paths also revoke access to the user's mail. */
const SHARED_REVOKE_PATHS: Readonly<Record<string, string>> = {
  google_suite: '/api/oauth/google/revoke',
  microsoft_365: '/api/oauth/microsoft/revoke',
}

/** Maps the key of a connector, in lower case, to its description. */
export const KNOWN_CONNECTOR_META: ReadonlyMap<string, KnownConnector> = new Map<string, KnownConnector>([
  ...LIGHT_CONNECTORS.map(connector => [connector.name, connector] as const),
  ...Object.entries(TEXTS).map(
    ([name, [title, description]]) =>
      [name, { title, description, icon: iconPath(name), revokePath: SHARED_REVOKE_PATHS[name] }] as const,
  ),
])

/**
 * Known means that the name has a category, whether or not there is a text for it. Asking
 * categoryOf would not do, as it answers other for unknown names as well.
 */
export const isKnownConnectorName = (key: string): boolean => CONNECTOR_CATEGORY.has(key.toLowerCase())

/**
 * The names are in lower case to match the lowered key. Other services of the same providers, such
 * as google_drive and microsoft_teams, are not members, and neither are google_suite and
 * microsoft_365.
 */
const MAIL_SUITE: ReadonlySet<string> = new Set([
  'gmail',
  'google_calendar',
  'google_contacts',
  'outlook_email',
  'outlook_calendar',
  'outlook_contacts',
])

/** Whether the connector was added together with an account, and is removed with it. */
export const isMailSuiteConnectorKey = (key: string): boolean => MAIL_SUITE.has(key.toLowerCase())

/** Whether a request to this address also revokes access to the user's mail. */
export const isMailSuiteRevokeUrl = (address: string): boolean => {
  // The base only serves to parse plain paths, and a full address keeps its own host, which is
  // then ignored. Parsing also removes the query and resolves dot segments, so different spellings
  // of one path are compared alike. An address that cannot be parsed matches neither prefix and
  // gives false.
  const path = URL.parse(address, 'https://backend.invalid')?.pathname ?? ''
  // The slash at the end of each prefix matters: /api/oauth/google/revoke matches, but
  // /api/oauth/google_drive/revoke does not, because that one ends access to the drive alone.
  return path.startsWith('/api/oauth/google/') || path.startsWith('/api/oauth/microsoft/')
}
