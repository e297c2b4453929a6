/** The PDF that the page shows, in base64; null for any other page. */
export async function readShownPdf(): Promise<string | null> {
  if (document.contentType !== 'application/pdf') return null;
  const response = await fetch(location.href, { cache: 'force-cache' });
  if (!response.ok) throw new Error(`The PDF could not be read again: ${response.status}`);
  const reader = new FileReader();
  const read = new Promise((resolve) => {
    reader.onload = resolve;
  });
  reader.readAsDataURL(await response.blob());
  await read;
  return (reader.result as string).replace(/^.*?,/, '');
}
