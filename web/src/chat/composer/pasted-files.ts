/**
 * Gives pasted files distinct names. Browsers call every pasted picture "image.png", so pictures are named by the
 * time and their position in the paste.
 */
export function pastedFiles(files: readonly File[], now = new Date()): File[] {
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()]
    .map((part) => String(part).padStart(2, '0'))
    .join('');
  return files.map((file, index) => {
    if (file.name && file.name !== 'image.png') return file;
    const place = index > 0 ? `-${index + 1}` : '';
    const extension = file.type.split('/')[1]?.replace('jpeg', 'jpg') || 'png';
    return new File([file], `eingefuegt-${time}${place}.${extension}`, { type: file.type });
  });
}
