"""unpack.py FILE.gguf MODEL.pt: reads a model that export.py has written, so that its training can continue."""
import struct
import sys

import numpy as np
import torch

import model as m
import tokens
from export import ARRAY, Q8_0, STRING, escaped


def read(path):
    """Returns the texts of the tokens, escaped as in the file, and the tensors."""
    data = open(path, 'rb').read()
    at = 4 + struct.calcsize('<IQQ')
    _, tensors, pairs = struct.unpack_from('<IQQ', data, 4)

    def take(form):
        nonlocal at
        at += struct.calcsize(form)
        return struct.unpack_from(form, data, at - struct.calcsize(form))

    def string():
        nonlocal at
        size, = take('<Q')
        at += size
        return data[at - size:at]

    def value(kind):
        return string() if kind == STRING else take('<I')[0]

    texts = []
    for _ in range(pairs):
        key, (kind,) = string(), take('<I')
        if kind == ARRAY:
            of, count = take('<IQ')
            values = [value(of) for _ in range(count)]
            texts = values if key == b'tokenizer.ggml.tokens' else texts
        else:
            value(kind)
    heads = []
    for _ in range(tensors):
        name, (size,) = string().decode(), take('<I')
        heads.append((name, take(f'<{size}Q')[::-1], *take('<IQ')))
    at += -at % 32
    found = {}
    for name, shape, kind, start in heads:
        count = int(np.prod(shape))
        if kind == Q8_0:
            blocks = np.frombuffer(data, np.uint8, count // 32 * 34, at + start).reshape(-1, 34)
            array = blocks[:, 2:].view(np.int8) * blocks[:, :2].copy().view('<f2').astype('<f4')
        else:
            array = np.frombuffer(data, '<f4', count, at + start)
        found[name] = torch.tensor(np.array(array, '<f4').reshape(shape))
    return texts, found


def parts_of(net, texts, table):
    """Returns the parts whose sums are the embeddings of the tokens. Tokens that are new to the model keep their
    initial values.
    """
    number = {escaped(text).encode(): i for i, text in enumerate(tokens.TEXTS)}
    known = [(i, number[text]) for i, text in enumerate(texts) if text in number]
    rows = torch.tensor([row for row, _ in known])
    of = net.of[torch.tensor([token for _, token in known])]
    sums = torch.zeros(len(of), len(net.parts)).scatter_(1, of, 1.0)
    sums[:, 0] = 0
    begin = net.parts.detach()
    change = table[rows] - sums @ begin
    square = sums.T @ sums + 1e-3 * torch.eye(len(begin))
    return begin + torch.cholesky_solve(sums.T @ change, torch.linalg.cholesky(square))


def main(source, target):
    texts, found = read(source)
    net = m.Model()
    state = net.state_dict()
    state['parts'] = parts_of(net, texts, found['token_embd.weight'])
    state['norm.weight'] = found['output_norm.weight']
    names = {'attn_norm': 'attn_norm', 'ffn_norm': 'ffn_norm', 'q': 'attn_q', 'k': 'attn_k', 'v': 'attn_v',
             'out': 'attn_output', 'gate': 'ffn_gate', 'up': 'ffn_up', 'down': 'ffn_down'}
    for key in state:
        if key.startswith('layers.'):
            _, layer, part, kind = key.split('.')
            state[key] = found[f'blk.{layer}.{names[part]}.{kind}']
    net.load_state_dict(state)
    torch.save(state, target)


if __name__ == '__main__':
    main(*sys.argv[1:])
