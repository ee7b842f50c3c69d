interface CapturedBlock {
  samples: Float32Array<ArrayBuffer>;
  /** On the clock of the audio context, in seconds. */
  endedAt: number;
}

/** What the audio thread has, as far as it is used here. */
interface AudioThread {
  AudioWorkletProcessor: new () => { port: MessagePort };
  registerProcessor: (name: string, processor: unknown) => void;
  sampleRate: number;
  /** The first frame of the piece that is being processed. */
  currentFrame: number;
}

/** The difference of the two clocks is the smallest one seen with so many blocks. */
const CLOCK_BLOCKS = 16;

let processorUrl: string | undefined;

/**
 * Hands on what a source hears, in blocks of one channel, each with the time of its end on the page's clock
 * (`performance.now`). The blocks are made on the audio thread: while the page is busy they come late, but whole and with
 * the right time. `blockSize` is a multiple of 128. Closing the source's context ends it.
 */
export async function captureBlocks(
  source: AudioNode,
  blockSize: number,
  onBlock: (samples: Float32Array<ArrayBuffer>, time: number) => void,
): Promise<void> {
  const { context } = source;
  processorUrl ??= URL.createObjectURL(
    new Blob([`(${registerBlockProcessor})(globalThis)`], { type: 'text/javascript' }),
  );
  await context.audioWorklet.addModule(processorUrl);
  const node = new AudioWorkletNode(context, 'blocks', { channelCount: 1, processorOptions: { blockSize } });
  // The clocks drift apart, and the audio clock stands still while the computer sleeps.
  const differences: number[] = [];
  node.port.onmessage = ({ data: { samples, endedAt } }: MessageEvent<CapturedBlock>) => {
    // The context's own time also goes on while the page is busy, and so tells how late the block is.
    differences.push(performance.now() - 1000 * Math.max(endedAt, context.currentTime));
    if (differences.length > CLOCK_BLOCKS) differences.shift();
    onBlock(samples, 1000 * endedAt + Math.min(...differences));
  };
  source.connect(node);
  // Some browsers only run what is connected. The output is silent.
  node.connect(context.destination);
}

/** Runs on the audio thread, and so uses nothing from outside. Joins the browser's short pieces to blocks. */
function registerBlockProcessor(thread: AudioThread): void {
  const PIECE_SAMPLES = 128;
  class BlockProcessor extends thread.AudioWorkletProcessor {
    readonly block: Float32Array<ArrayBuffer>;
    filled = 0;

    constructor({ processorOptions }: { processorOptions: { blockSize: number } }) {
      super();
      this.block = new Float32Array(processorOptions.blockSize);
    }

    process([[piece]]: [[Float32Array?]]): boolean {
      // There is none while the microphone has no sound.
      if (piece) this.block.set(piece, this.filled);
      else this.block.fill(0, this.filled, this.filled + PIECE_SAMPLES);
      this.filled += PIECE_SAMPLES;
      if (this.filled === this.block.length) {
        const endedAt = (thread.currentFrame + PIECE_SAMPLES) / thread.sampleRate;
        this.port.postMessage({ samples: this.block.slice(), endedAt } satisfies CapturedBlock);
        this.filled = 0;
      }
      return true;
    }
  }
  thread.registerProcessor('blocks', BlockProcessor);
}
