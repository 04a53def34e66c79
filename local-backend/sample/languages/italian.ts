/*
 * Holds the Italian texts for sample mail in one constant, which is plain data in the shape of
 * Language.
 */
import type { Language } from './language.ts'

/**
 * The greeting ends with a comma, after which Italian goes on in lower case, so the conversations
 * and the meeting text start with a small letter. Both uses of {month} follow "di", which needs no
 * change before a vowel: "di aprile" reads as well as "di maggio". Mailbox names drop the accents,
 * as in "niccolo.ferrandi" for Niccolò Ferrandi, so that the addresses stay plain ASCII.
 */
export const italian: Language = {
  locale: 'it-IT',
  people: [
    ['Niccolò Ferrandi', 'Niccolò', 'niccolo.ferrandi'],
    ['Ilaria Bonfante', 'Ilaria', 'ilaria.bonfante'],
  ],
  greeting: 'Ciao {name},',
  closing: 'A presto,',
  quoteLine: 'Il {date} {name} ha scritto:',
  replyPrefix: 'R: ',
  conversations: [
    {
      subject: 'Preventivo n. {number} per le sedie',
      text: 'ti mando il preventivo del falegname. La consegna è più lenta del previsto, però il prezzo è buono. Che ne dici?',
    },
    {
      subject: 'Programma del festival, bozza di {month}',
      text: 'manca ancora il concerto di chiusura. Se piove possiamo usare la palestra: ho già chiesto al preside.',
    },
  ],
  replies: ['perfetto, grazie mille!', 'va bene, ci penso io.', 'più tardi ti chiamo, così facciamo prima.'],
  newsletters: [
    {
      sender: ['Bottega del Tè', 'notizie@bottegadelte.example'],
      subject: 'È arrivato il raccolto di {month}',
      text: 'Tre tè verdi freschi e una miscela per le giornate di pioggia. Spedizione gratuita sopra i 35 €.',
    },
  ],
  receipts: [
    {
      sender: ['Ottica Belvedere', 'ordini@otticabelvedere.example'],
      subject: 'Ordine {number} pronto per il ritiro',
      text: 'I suoi occhiali sono pronti. Siamo aperti dal martedì al sabato.',
    },
  ],
  notices: [
    {
      sender: ['Condominio Via dei Mille', 'amministrazione@condominio-mille.example'],
      subject: 'Ascensore fermo giovedì mattina',
      text: 'Il tecnico lavorerà dalle 9 alle 12. Ci scusiamo per il disagio.',
    },
  ],
  meetings: [{ subject: 'Invito: riunione {project}', text: 'porta anche i campioni di tessuto.' }],
}
