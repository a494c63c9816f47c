/**
 * Finds the words of a dictionary that look like a misspelt one. The length and the letters of each word are stored as
 * numbers, so that only a few words need an exact comparison.
 */
export class SimilarWords {
  private readonly words: string[];
  private readonly letters: Int32Array;

  constructor(words: Iterable<string>) {
    this.words = [...words].filter((word) => word.length > 2);
    this.letters = Int32Array.from(this.words, lettersOf);
  }

  /** Returns the similar words, the nearest first, with at most the given number of typing mistakes. */
  of(word: string, maxDistance: 1 | 2 = 2): string[] {
    const letters = lettersOf(word);
    const found: [distance: number, word: string][] = [];
    for (const [index, candidate] of this.words.entries()) {
      if (Math.abs(candidate.length - word.length) > maxDistance) continue;
      // A changed letter removes one letter and adds another.
      if (countBits(letters ^ this.letters[index]!) > 2 * maxDistance) continue;
      const distance = editDistance(word, candidate.toLowerCase());
      if (distance <= maxDistance) found.push([distance, candidate]);
    }
    return found.sort(([a], [b]) => a - b).map(([, candidate]) => candidate);
  }
}

/** The letters of a word, as one bit for each letter of the alphabet. */
function lettersOf(word: string): number {
  let letters = 0;
  for (let index = 0; index < word.length; index++) letters |= 1 << (word.charCodeAt(index) & 31);
  return letters;
}

function countBits(value: number): number {
  let bits = value - ((value >>> 1) & 0x55555555);
  bits = (bits & 0x33333333) + ((bits >>> 2) & 0x33333333);
  return (((bits + (bits >>> 4)) & 0x0f0f0f0f) * 0x01010101) >>> 24;
}

/** Counts the letters that were added, left out, changed or swapped with their neighbour. */
function editDistance(first: string, second: string): number {
  let beforeLast: number[] = [];
  let last = Array.from({ length: second.length + 1 }, (_, index) => index);
  for (let row = 1; row <= first.length; row++) {
    const current = [row];
    for (let column = 1; column <= second.length; column++) {
      const isSame = first[row - 1] === second[column - 1];
      let edits = Math.min(last[column]! + 1, current[column - 1]! + 1, last[column - 1]! + (isSame ? 0 : 1));
      const swapped = first[row - 1] === second[column - 2] && first[row - 2] === second[column - 1];
      if (row > 1 && column > 1 && swapped) edits = Math.min(edits, beforeLast[column - 2]! + 1);
      current.push(edits);
    }
    beforeLast = last;
    last = current;
  }
  return last[second.length]!;
}
