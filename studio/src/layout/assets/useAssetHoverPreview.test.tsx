/*
 * Runs the hover hook in a browser on a plain list of names, where the text of an `output` element
 * tells whether a preview is open.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { useAssetHoverPreview } from './useAssetHoverPreview.ts';

function Files({ names }: { names: string[] }) {
  const { hoverTarget, onHover, onLeave } = useAssetHoverPreview();
  return (
    <>
      {names.map((name) => (
        <p key={name} onPointerEnter={(event) => onHover(event, { name, relativePath: name })} onPointerLeave={onLeave}>
          {name}
        </p>
      ))}
      <output>{hoverTarget ? 'card' : 'nothing'}</output>
    </>
  );
}

test('the card goes when its file leaves the list under a resting pointer', async () => {
  const { rerender } = await render(<Files names={['moth.png']} />);
  await page.getByText('moth.png').hover();
  // An `output` element has the role `status` by default.
  await expect.element(page.getByRole('status')).toHaveTextContent('card');
  // The pointer doesn't move here, so the hook's own check after rendering must close the card.
  await rerender(<Files names={[]} />);
  await expect.element(page.getByRole('status')).toHaveTextContent('nothing');
});
