import type { NoFitAnswer } from '../../shared/geometry/nofit.ts';
import type { EngineStats } from './engineStats.ts';
import type { PackedAnswers } from './messages.ts';

/** The file in which a child process leaves the answers of its batch. */
export interface AnswerFile {
  startIndex: number;
  count: number;
  results: NoFitAnswer[];
  /** Milliseconds spent on the pairs. */
  duration: number;
  engineStats: EngineStats;
}

export function answerFileText({ startIndex, count, results, duration, engineStats }: AnswerFile): string {
  return JSON.stringify({ startIndex, count, results, duration, engineStats });
}

/**
 * Reads such a file straight into flat lists: making an object of every point would keep the one thread that reads
 * all files busy for longer than the processes need to compute them. Fails on a file that is not whole.
 */
export function readAnswerFile(bytes: Buffer): { answers: PackedAnswers; engineStats: EngineStats } {
  const start = bytes.indexOf('"results":');
  if (start < 0) throw new Error('The file holds no results');
  const reader = new AnswerReader(bytes, start + '"results":'.length);
  const answers = reader.answers();
  const rest = JSON.parse(`{${bytes.toString('utf8', reader.at + 1)}`) as Pick<AnswerFile, 'engineStats'>;
  return { answers, engineStats: rest.engineStats };
}

const code = (character: string) => character.charCodeAt(0);
const CLOSE_LIST = code(']');
const OPEN_RECORD = code('{');
const CLOSE_RECORD = code('}');
const COMMA = code(',');
const MINUS = code('-');
const POINT = code('.');
const ZERO = code('0');
const NINE = code('9');
const NULL = code('n');
/** Whole numbers up to this, divided by a power of ten, give exactly the number that was written. */
const MOST_DIGITS = 15;
/** In bytes, as in `{"x":0`. */
const SHORTEST_COORDINATE = 6;

/** Grows to the largest file read so far; what a file holds is copied out at its end. */
let scratch = new Float64Array(0);

class AnswerReader {
  #coordinateCount = 0;
  readonly #counts: number[] = [];

  constructor(
    private readonly bytes: Buffer,
    public at: number,
  ) {
    const mostCoordinates = Math.ceil(bytes.length / SHORTEST_COORDINATE);
    if (scratch.length < mostCoordinates) scratch = new Float64Array(mostCoordinates);
  }

  answers(): PackedAnswers {
    const sizes: number[] = [];
    this.#list(() => {
      if (this.bytes[this.at] === NULL) {
        this.at += 'null'.length;
        sizes.push(-1);
      } else {
        sizes.push(this.#list(() => this.#ring()));
      }
    });
    const coordinates = scratch.slice(0, this.#coordinateCount);
    return { rings: { coordinates, counts: Int32Array.from(this.#counts) }, sizes: Int32Array.from(sizes) };
  }

  #ring(): void {
    const hasHoles = this.bytes[this.at] === OPEN_RECORD;
    if (hasHoles) this.#skip('{"points":');
    this.#points();
    const place = this.#counts.push(0) - 1;
    if (!hasHoles) return;
    this.#skip(',"children":');
    this.#counts[place] = this.#list(() => this.#points());
    this.#skip('}');
  }

  /** The hot loop: nearly all of a file is points, `{"x":1.5,"y":2}`. */
  #points(): void {
    const { bytes } = this;
    const first = this.#coordinateCount;
    this.#skip('[');
    while (bytes[this.at] === OPEN_RECORD) {
      this.at += '{"x":'.length;
      scratch[this.#coordinateCount++] = this.#number();
      if (bytes[this.at] !== COMMA) break;
      this.at += ',"y":'.length;
      scratch[this.#coordinateCount++] = this.#number();
      if (bytes[this.at++] !== CLOSE_RECORD) break;
      if (bytes[this.at] === COMMA) this.at++;
    }
    this.#skip(']');
    this.#counts.push((this.#coordinateCount - first) / 2);
  }

  /** Reads the members of a list and returns their number. */
  #list(member: () => void): number {
    this.#skip('[');
    let count = 0;
    while (this.bytes[this.at] !== CLOSE_LIST) {
      member();
      count++;
      if (this.bytes[this.at] !== COMMA) break;
      this.at++;
    }
    this.#skip(']');
    return count;
  }

  #number(): number {
    const { bytes } = this;
    const start = this.at;
    let at = bytes[start] === MINUS ? start + 1 : start;
    const firstDigit = at;
    let value = 0;
    let point = 0;
    let byte = bytes[at]!;
    while ((byte >= ZERO && byte <= NINE) || byte === POINT) {
      if (byte === POINT) point = at;
      else value = value * 10 + byte - ZERO;
      byte = bytes[++at]!;
    }
    this.at = at;
    // An exponent, too many digits, or the null that stands for no number.
    if (at === firstDigit || at - firstDigit > MOST_DIGITS || (byte !== COMMA && byte !== CLOSE_RECORD)) {
      return this.#anyNumber(start);
    }
    if (point > 0) value /= POWERS_OF_TEN[at - point - 1]!;
    return firstDigit > start ? -value : value;
  }

  #anyNumber(start: number): number {
    let end = start;
    while (end < this.bytes.length && this.bytes[end] !== COMMA && this.bytes[end] !== CLOSE_RECORD) end++;
    this.at = end;
    return (JSON.parse(this.bytes.toString('latin1', start, end)) as number | null) ?? Number.NaN;
  }

  #skip(text: string): void {
    const last = this.at + text.length - 1;
    if (this.bytes[last] !== text.charCodeAt(text.length - 1)) {
      throw new Error(`Expected ${text} at byte ${this.at} of ${this.bytes.length}`);
    }
    this.at = last + 1;
  }
}

const POWERS_OF_TEN = Array.from({ length: MOST_DIGITS + 1 }, (_, exponent) => 10 ** exponent);
