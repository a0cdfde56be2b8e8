/** A microphone that hears a steady tone. */
export function toneStream(): MediaStream {
  const context = new AudioContext();
  const output = context.createMediaStreamDestination();
  const tone = new OscillatorNode(context);
  tone.connect(output);
  tone.start();
  return output.stream;
}
