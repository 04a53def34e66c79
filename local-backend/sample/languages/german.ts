/*
 * Provides the German share of the sample mail. LANGUAGES lists it twice, so it comes up twice as
 * often as the other languages besides English.
 */
import type { Language } from './language.ts'

/**
 * The bodies of conversations, replies and meetings begin with a small letter because German
 * continues the sentence after the comma of the greeting; a greeting that ends in "!" would need
 * capitals there. Newsletters, receipts and notices begin with a capital. The closing has no
 * comma, as is usual in German. One display name has the surname first and a comma, so the given
 * name has to come from the second entry and not from the first word. Addresses spell umlauts and
 * ß in plain letters, as in "ue" and "ss".
 */
export const german: Language = {
  locale: 'de-DE',
  people: [
    ['Hanna Brückner', 'Hanna', 'hanna.brueckner'],
    ['Jörg Weißenfels', 'Jörg', 'joerg.weissenfels'],
    ['Annegret Süß', 'Annegret', 'a.suess'],
    ['Küster, Friedhelm', 'Friedhelm', 'f.kuester'],
  ],
  greeting: 'Hallo {name},',
  closing: 'Viele Grüße',
  quoteLine: 'Am {date} schrieb {name}:',
  replyPrefix: 'AW: ',
  conversations: [
    {
      subject: 'Angebot Küchenumbau Nr. {number}',
      text: 'anbei das überarbeitete Angebot. Die Arbeitsplatte ist jetzt aus Eiche, dafür entfällt das Hängeregal. Passt das so?',
    },
    {
      subject: 'Reisekostenabrechnung {month}',
      text: 'mir fehlt noch der Beleg für das Hotel in Lübeck. Ein Foto genügt, das Original bitte trotzdem aufheben.',
    },
    {
      subject: 'Elternabend: wer bringt was mit?',
      text: 'wir brauchen noch zwei Kuchen und jemanden, der die Getränke holt. Die Liste hängt auch im Flur.',
    },
    {
      subject: '{project}: Änderungswünsche zur Straßenfassade',
      text: 'das Bauamt möchte die Fenster im Erdgeschoss größer. Können wir das am Montag kurz am Modell ansehen?',
    },
  ],
  replies: [
    'passt mir gut, danke!',
    'das schaffe ich bis Mittwoch.',
    'einverstanden, nur die Überschrift würde ich kürzen.',
    'ich frage nach und melde mich.',
  ],
  newsletters: [
    {
      sender: ['Gärtnerei Moosbach', 'post@moosbach.example'],
      subject: 'Was im {month} im Garten zu tun ist',
      text: 'Handgriffe für jedes Wetter, und die Werkzeuge dafür. Dazu: unser Plan für ein Beet von zwei Metern.',
    },
  ],
  receipts: [
    {
      sender: ['Fahrradhaus Lenk', 'bestellung@fahrradhaus-lenk.example'],
      subject: 'Ihre Rechnung {number}',
      text: 'Vielen Dank für Ihren Einkauf. Die Rechnung finden Sie im Anhang.',
    },
  ],
  notices: [
    {
      sender: ['Stadtwerke Aulheim', 'service@aulheim.example'],
      subject: 'Bitte lesen Sie Ihren Zähler ab',
      text: 'Den Stand können Sie bis zum Monatsende online eintragen. Sonst schätzen wir den Verbrauch.',
    },
  ],
  meetings: [{ subject: 'Einladung: Abstimmung {project}', text: 'bitte bringt eure offenen Punkte mit.' }],
}
