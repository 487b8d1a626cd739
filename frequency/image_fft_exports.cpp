/*
 * Exposes the forward and inverse transforms through two C interfaces that share one
 * implementation. The ovra functions take the destination first and return an int; the GW ones
 * take the source first and report through an error struct.
 */
#include "frame/calls/export.h"
#include "frequency/image_fft.h"
#include "gw/frequency.h"

extern "C" int ovraFFT(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(425, {Read(source), Write(destination)},
               [&] { return FFTImpl(source, destination); });
}

extern "C" int ovraInverseFFT(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(426, {Read(source), Write(destination)},
               [&] { return InverseFFTImpl(source, destination); });
}

extern "C" void GW_FFT(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                       GW_Error_struct* error) {
  // WriteOrInPlace lets an empty destination stand for the source, which the transform then
  // refuses with kSourceIsDestination.
  GWCall(187, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return FFTImpl(from, to); });
}

extern "C" void GW_InverseFFT(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              GW_Error_struct* error) {
  GWCall(189, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return InverseFFTImpl(from, to); });
}
