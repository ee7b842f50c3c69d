/** Splits texts into the words by which the documentation is searched. */

/** Words that say nothing about a question's subject. */
const STOPWORDS = new Set(
  // German function words
  (
    'aber alle allem allen aller alles als also am an ans auch auf aus bei beim bin bis bist da damit dann das dass ' +
    'dem den denn der des die dies diese diesem diesen dieser dieses doch dort du durch ein eine einem einen einer ' +
    'eines er es etwas euch euer für gibt hab habe haben hat hier ich ihr im in ins ist ja jetzt kann kannst kein ' +
    'keine man mein meine mich mir mit muss nach nicht noch nur ob oder ohne sich sie sind so soll über um und uns ' +
    'unter vom von vor wann war warum was weil wenn wer werden wie wieso wir wird wo wozu zu zum zur ' +
    // asking and wanting
    'geht gehe machen mache macht funktioniert bitte brauche brauchst möchte will würde klappt ' +
    // the product's name, and verbs that are in many headings and would outweigh the subject
    'norv einrichten richte nutzen benutzen verwenden ' +
    'the and for how what can with does setup use'
  ).split(' '),
);

const ENDINGS = ['en', 'er', 'es', 'e', 'n', 's'];
const SHORTEST_STEM = 4;

/** The search terms of a text, in its order and with repeats. */
export function terms(text: string): string[] {
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const found: string[] = [];
  for (const word of words) {
    if (word.length < 3 ? /\p{N}/u.test(word) : !STOPWORDS.has(word)) found.push(stem(word));
  }
  return found;
}

/** Removes up to two endings, so that "Server" and "Servers" give the same term. */
function stem(word: string): string {
  return withoutEnding(withoutEnding(word));
}

function withoutEnding(word: string): string {
  for (const ending of ENDINGS) {
    if (word.length >= SHORTEST_STEM + ending.length && word.endsWith(ending)) {
      return word.slice(0, -ending.length);
    }
  }
  return word;
}
