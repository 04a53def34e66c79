// The people who write to the sample user: Mara Ellison, an architect with a small studio by a harbour.

export const PRIYA = { name: 'Priya Raman', address: 'priya.raman@nordkai.example' }
export const OWEN = { name: 'Owen Hartley', address: 'owen.hartley@lumen.example' }
/**
 * Shares a mail domain with `BEN`, as `OWEN` does with `LUCY`, so they read as colleagues.
 */
export const GRACE = { name: 'Grace Adeyemi', address: 'grace.adeyemi@haldenbridge.example' }
export const TOM = { name: 'Tom Whitcombe', address: 'tom.whitcombe@atelier9.example' }
export const NIAMH = { name: "Niamh O'Sullivan", address: 'niamh.osullivan@osprey-travel.example' }
export const LUCY = { name: 'Lucy Penrose', address: 'lucy.penrose@lumen.example' }
export const BEN = { name: 'Ben Castellan', address: 'ben@haldenbridge.example' }
export const JONAS = { name: 'Jonas Lindqvist', address: 'jonas@lindqvist-engineers.example' }
/**
 * Works at the user's own office, like `DANIEL`. The dotless ı is not ASCII, so this name also
 * exercises the encoding of mail headers.
 */
export const ELIF = { name: 'Elif Aydın', address: 'e.aydin@ellison-partner.example' }
export const DANIEL = { name: 'Daniel Mercer', address: 'd.mercer@ellison-partner.example' }
/**
 * Family, at a domain of their own. Both parents and siblings write to the IMAP mailbox.
 */
export const MUM = { name: 'Ruth Ellison', address: 'ruth@ellison-home.example' }
export const BROTHER = { name: 'Sam Ellison', address: 'sam@ellison-home.example' }
